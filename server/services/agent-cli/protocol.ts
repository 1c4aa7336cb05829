import type { Readable } from 'node:stream';

// How the coding agent is spoken to: its command line, one request, and the events that it prints, one JSON object a line.

/** Both have passed the lists of allowed values; "" leaves the choice to the agent. */
export interface CliChoice {
  model: string;
  effort: string;
}

export interface CliStreamOutcome {
  text: string;
  /** What the agent says it used, or "". */
  model: string;
  failed: boolean;
  /** "" unless it failed. */
  error: string;
}

const MAX_TEXT = 200_000;
const MAX_ERROR = 2000;
/** An event that is longer holds no answer to a customer. */
const MAX_LINE = 8_000_000;

/** Left to itself the agent would explore its folder and the web for minutes over one sentence. */
const CLI_DISALLOWED_TOOLS = ['Write', 'Edit', 'Glob', 'Grep', 'WebFetch', 'WebSearch', 'Agent'];
/** One to load the skill that the prompt names, one to answer. */
const WARM_TURNS = 2;

/** For an agent that waits for its request, and is asked once. */
export function warmArguments(choice: CliChoice): string[] {
  return ['--print', '--input-format', 'stream-json', ...commonArguments(choice, WARM_TURNS)];
}

/** For an agent that reads its prompt as plain text to the end. */
export function coldArguments(choice: CliChoice, maxTurns: number): string[] {
  return ['--print', ...commonArguments(choice, maxTurns)];
}

function commonArguments({ model, effort }: CliChoice, maxTurns: number): string[] {
  return [
    ...['--output-format', 'stream-json', '--no-session-persistence', '--permission-mode', 'plan'],
    ...['--max-turns', String(maxTurns), '--disallowedTools', CLI_DISALLOWED_TOOLS.join(',')],
    ...(effort ? ['--effort', effort] : []),
    ...(model ? ['--model', model] : []),
  ];
}

export function requestLine(prompt: string): string {
  const message = { role: 'user', content: [{ type: 'text', text: prompt }] };
  return `${JSON.stringify({ type: 'user', message })}\n`;
}

/**
 * Hands on each line, ended by a line feed, a carriage return or both. (Node's own reader also ends lines at U+2028, which
 * may stand within a JSON text.)
 */
export function readLines(stream: Readable, onLine: (line: string) => void): void {
  let line = '';
  const end = () => {
    if (line && line.length <= MAX_LINE) onLine(line);
    line = '';
  };
  stream.setEncoding('utf8').on('data', (chunk: string) => {
    for (const [index, piece] of chunk.split(/[\r\n]/).entries()) {
      if (index > 0) end();
      if (line.length <= MAX_LINE) line += piece;
    }
  });
  stream.once('end', end);
}

/** Makes the answer of what the agent prints, and keeps no more than that. */
export class CliStream {
  #final = '';
  #said = '';
  #model = '';
  #error: string | undefined;

  get outcome(): CliStreamOutcome {
    const { length } = this.#final;
    return {
      text: length > 0 ? this.#final : this.#said,
      model: this.#model,
      failed: this.#error !== undefined,
      error: this.#error ?? '',
    };
  }

  /** Whether the line tells how the run has ended. Warnings and progress are passed over. */
  read(line: string): boolean {
    const event = jsonObject(line);
    switch (event?.type) {
      case 'system':
        if (typeof event.model === 'string' && event.model.trim()) this.#model = event.model;
        return false;
      case 'assistant':
      case 'message':
        this.#hear(textOf(messageOf(event)));
        return false;
      case 'error':
        this.#fail(event.error || event.message || 'ZeruDeror CLI 返回错误');
        return false;
      case 'result':
        this.#end(event);
        return true;
      default:
        return false;
    }
  }

  #hear(text: string): void {
    if (!text.trim() || this.#said.length >= MAX_TEXT) return;
    this.#said = (this.#said ? `${this.#said}\n\n${text}` : text).slice(0, MAX_TEXT);
  }

  #end(event: Record<string, unknown>): void {
    this.#final = clipped(event.result ?? event.text ?? '', MAX_TEXT) || this.#final;
    if (event.subtype === 'success' && event.is_error !== true) return;
    // An agent that is not signed in says so only here.
    const errors = Array.isArray(event.errors) ? event.errors : [];
    const reason = errors.find((error) => typeof error === 'string' && error.trim());
    this.#fail(event.error || event.result || reason || 'ZeruDeror CLI 返回失败');
  }

  #fail(reason: unknown): void {
    this.#error = clipped(reason, MAX_ERROR);
  }
}

/** The text of a message's content: itself, or its parts. Calls of tools add nothing. */
export function textOf(content: unknown): string {
  if (typeof content === 'string') return content;
  if (!Array.isArray(content)) return '';
  return content
    .map((part) => [part?.text, part?.content].find((text) => typeof text === 'string'))
    .filter(Boolean)
    .join('\n');
}

function messageOf({ message, content }: Record<string, unknown>): unknown {
  return (message as { content?: unknown } | null | undefined)?.content ?? content;
}

function clipped(value: unknown, length: number): string {
  const text = typeof value === 'string' ? value : JSON.stringify(value);
  return text.replace(/\r\n?/g, '\n').trim().slice(0, length);
}

function jsonObject(line: string): Record<string, unknown> | undefined {
  const text = line.trim();
  if (!text.startsWith('{')) return undefined;
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
