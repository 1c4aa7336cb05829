import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { connect } from 'node:net';
import { availableParallelism, homedir } from 'node:os';
import { basename, join } from 'node:path';
import type { Clock } from '../../../tools/clock.ts';
import { NOT_STARTED, startKeptProgram } from '../../../tools/runtime/foreign-program.ts';
import { withoutServerSecrets } from '../agent-cli/environment.ts';

const START_TIMEOUT_MS = 120_000;
const REQUEST_TIMEOUT_MS = 45_000;
const PROBE_LIMIT_MS = 400;
const POLL_MS = 300;

export interface SpeechServerNeeds {
  config: {
    whisperServerBin?: string | undefined;
    whisperModelPath?: string | undefined;
    whisperServerPort: number;
    whisperLanguage: string;
  };
  clock: Clock;
}

export interface CallTranscribeStatus {
  /** Program and model are there. */
  available: boolean;
  running: boolean;
  model: string;
  modelPath: string;
  /** What is missing, or the last problem. */
  reason: string;
}

interface SpeechRequest {
  wav: Buffer;
  /** A code, or "auto". */
  language: string;
  prompt: string;
  /** Whether it also tells the language. */
  isVerbose: boolean;
}

/** The program that turns speech into text. It is started when it is first needed, and stays up with its model loaded. */
export class SpeechServer {
  readonly #needs: SpeechServerNeeds;
  #child: ChildProcess | undefined;
  #starting: Promise<void> | undefined;
  #lastError = '';
  /** Somebody else runs one on our port. It is used, and left alone. */
  #isExternal = false;

  constructor(needs: SpeechServerNeeds) {
    this.#needs = needs;
  }

  status(): CallTranscribeStatus {
    const binary = this.#binary();
    const { model, modelPath } = this.#model();
    let reason = this.#lastError;
    if (!existsSync(modelPath)) reason = `没找到模型文件：${modelPath}`;
    if (!existsSync(binary)) reason = '没找到 whisper-server：执行 brew install whisper-cpp';
    return {
      available: existsSync(binary) && existsSync(modelPath),
      running: this.#child !== undefined || this.#isExternal,
      model,
      modelPath,
      reason,
    };
  }

  /** Makes sure that it runs. All who wait share one start. */
  ensure(): Promise<void> {
    this.#starting ??= this.#start().finally(() => {
      this.#starting = undefined;
    });
    return this.#starting;
  }

  async transcribe({
    wav,
    language,
    prompt,
    isVerbose,
  }: SpeechRequest): Promise<{ text: string; language: string }> {
    const form = new FormData();
    form.set('file', new Blob([new Uint8Array(wav)], { type: 'audio/wav' }), 'chunk.wav');
    form.set('response_format', isVerbose ? 'verbose_json' : 'json');
    form.set('temperature', '0');
    form.set('language', language);
    if (prompt) form.set('prompt', prompt);
    const { status, ok, body } = await this.#post(form);
    if (!ok) throw new Error(`whisper-server ${status}：${body.slice(0, 200)}`);
    try {
      const answer = JSON.parse(body);
      return { text: String(answer.text ?? '').trim(), language: String(answer.language ?? '') };
    } catch {
      return { text: body.trim(), language: '' };
    }
  }

  async dispose(): Promise<void> {
    const child = this.#child;
    this.#child = undefined;
    if (!child?.connected) return;
    const ended = once(child, 'exit');
    child.disconnect();
    await ended;
  }

  async #post(body: FormData): Promise<{ status: number; ok: boolean; body: string }> {
    try {
      const response = await fetch(`http://127.0.0.1:${this.#needs.config.whisperServerPort}/inference`, {
        method: 'POST',
        body,
        signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
      });
      return { status: response.status, ok: response.ok, body: await response.text() };
    } catch (error) {
      const isTimeout = error instanceof Error && error.name === 'TimeoutError';
      throw new Error(isTimeout ? 'whisper-server 45 秒内没有回答' : 'whisper-server 连接中断', {
        cause: error,
      });
    }
  }

  async #start(): Promise<void> {
    if (this.#child && (await this.#opens(this.#child))) return;
    const { available, reason } = this.status();
    if (!available) throw new Error(reason);
    if (await isPortOpen(this.#needs.config.whisperServerPort)) {
      this.#isExternal = true;
      return;
    }
    if (!(await this.#opens(this.#launch()))) throw new Error(this.#lastError || 'whisper-server 没起来');
    this.#lastError = '';
  }

  /** False when it ends instead. */
  async #opens(child: ChildProcess): Promise<boolean> {
    const { clock, config } = this.#needs;
    const giveUpAt = clock.now() + START_TIMEOUT_MS;
    while (this.#child === child) {
      if (await isPortOpen(config.whisperServerPort)) return true;
      // It goes on loading: a later start finds it.
      if (clock.now() >= giveUpAt) throw new Error('whisper-server 启动超时（模型加载可能过慢）');
      await new Promise<void>((resolve) => clock.after(POLL_MS, resolve));
    }
    return false;
  }

  #launch(): ChildProcess {
    const { whisperServerPort, whisperLanguage } = this.#needs.config;
    const threads = Math.max(2, Math.floor(availableParallelism() / 2));
    const args = [
      ...['-m', this.#model().modelPath, '--host', '127.0.0.1', '--port', String(whisperServerPort)],
      ...['-l', whisperLanguage, '-t', String(threads), '-nt'],
    ];
    const child = startKeptProgram(this.#binary(), args, withoutServerSecrets());
    this.#child = child;
    let lastLine = '';
    child.stderr?.setEncoding('utf8').on('data', (chunk: string) => {
      lastLine =
        chunk
          .trim()
          .split(/\s*[\r\n]\s*/)
          .at(-1) || lastLine;
      this.#lastError = lastLine.slice(0, 300);
    });
    child.on('error', ({ message }) => this.#forget(child, `whisper-server 启动失败：${message}`));
    child.once('close', (code) => {
      const end = code === NOT_STARTED ? '启动失败' : `退出（code ${code}）`;
      const reason = [code !== 0 && `whisper-server ${end}`, lastLine].filter(Boolean).join('：');
      this.#forget(child, reason.slice(0, 300));
    });
    return child;
  }

  #forget(child: ChildProcess, reason: string): void {
    if (this.#child !== child) return;
    this.#child = undefined;
    this.#lastError = reason;
  }

  /** Found anew each time, since it may be installed while the server runs. */
  #binary(): string {
    const usual = [join(ownFolder(), 'bin/whisper-server'), '/opt/homebrew/bin/whisper-server'];
    const places = [...usual, '/usr/local/bin/whisper-server'];
    return this.#needs.config.whisperServerBin ?? places.find((path) => existsSync(path)) ?? '';
  }

  #model(): { model: string; modelPath: string } {
    const places = ['models/ggml-small.bin', 'ggml-small.bin', 'models/ggml-base.bin', 'ggml-base.bin'];
    const paths = places.map((place) => join(ownFolder(), place));
    const found = this.#needs.config.whisperModelPath ?? paths.find((path) => existsSync(path));
    const modelPath = found ?? paths[0] ?? '';
    return { modelPath, model: basename(modelPath).replace(/^ggml-|\.bin$/g, '') };
  }
}

function ownFolder(): string {
  return join(homedir(), '.velmora-whisper');
}

function isPortOpen(port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect({ port, host: '127.0.0.1', timeout: PROBE_LIMIT_MS });
    const settle = (isOpen: boolean) => {
      socket.destroy();
      resolve(isOpen);
    };
    socket.once('connect', () => settle(true));
    socket.once('timeout', () => settle(false));
    socket.once('error', () => settle(false));
  });
}
