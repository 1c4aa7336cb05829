// An OpenAI-compatible model service, scripted by tests or, by hand, over its own routes: POST /_script takes a list of
// { when, reply, always }, GET /_calls tells what has arrived, DELETE /_calls forgets it.
import { EventEmitter, once } from 'node:events';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json, text } from 'node:stream/consumers';
import { setTimeout as delay } from 'node:timers/promises';
import { parseArgs } from 'node:util';
import {
  answerBody,
  type Feature,
  type ModelReply,
  type ModelRequest,
  readRequest,
  replyOfItself,
} from './model-answers.ts';

interface ModelCall extends ModelRequest {
  arrivedAt: number;
  path: string;
  /** What the request is authorized with. */
  key: string;
  /** When the server was done with it. */
  answeredAt: number | null;
  /** When the client gave up. */
  abandonedAt: number | null;
}

type When =
  { key?: string; model?: string; feature?: Feature; textIncludes?: string } | ((call: ModelCall) => boolean);

interface Script {
  reply: ModelReply | Promise<ModelReply>;
  when?: When | undefined;
  always?: boolean;
}

export async function startModelServer({ port = 0 } = {}): Promise<ModelServer> {
  const server = createServer();
  server.listen(port, '127.0.0.1');
  await once(server, 'listening');
  return new ModelServer(server);
}

class ModelServer {
  readonly url: string;
  readonly #server: Server;
  readonly #arrivals = new EventEmitter();
  readonly #awaited = new Set<ModelCall>();
  #scripts: Script[] = [];
  #calls: ModelCall[] = [];

  constructor(server: Server) {
    this.#server = server;
    this.url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    server.on('request', (request, response) => this.#serve(request, response));
  }

  /** Answers one request that fits, as soon as the reply is there. Earlier scripts come first. */
  answer(reply: ModelReply | Promise<ModelReply>, when?: When): void {
    this.#scripts.push({ reply, when });
  }

  /** Answers every request that fits and has no answer of its own. */
  always(reply: ModelReply, when?: When): void {
    this.#scripts.push({ reply, when, always: true });
  }

  calls(when?: When): ModelCall[] {
    return this.#calls.filter((call) => fits(call, when));
  }

  /** The first request that fits and that no earlier `nextCall` gave; waits for it. */
  async nextCall(when?: When): Promise<ModelCall> {
    for (;;) {
      const call = this.calls(when).find((arrived) => !this.#awaited.has(arrived));
      if (call) {
        this.#awaited.add(call);
        return call;
      }
      await once(this.#arrivals, 'call');
    }
  }

  reset(): void {
    this.#scripts = [];
    this.#calls = [];
  }

  async close(): Promise<void> {
    const closed = once(this.#server, 'close');
    this.#server.close();
    this.#server.closeAllConnections();
    await closed;
  }

  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { method = '', url: path = '', headers } = request;
    switch (`${method} ${path}`) {
      case 'POST /_script':
        this.#scripts.push(...((await json(request)) as Script[]));
        return sendJson(response, 200, {});
      case 'GET /_calls':
        return sendJson(response, 200, this.#calls);
      case 'DELETE /_calls':
        this.#calls = [];
        return sendJson(response, 200, {});
    }
    const call: ModelCall = {
      arrivedAt: Date.now(),
      path,
      key: headers.authorization?.replace(/^Bearer /, '') ?? '',
      ...readRequest(await text(request)),
      answeredAt: null,
      abandonedAt: null,
    };
    response.on('close', () => {
      if (response.writableFinished) call.answeredAt = Date.now();
      else if (call.answeredAt === null) call.abandonedAt = Date.now();
    });
    this.#calls.push(call);
    this.#arrivals.emit('call');
    if (method !== 'POST' || !path.endsWith('/chat/completions')) return sendJson(response, 404, {});
    return send(response, call, await this.#replyTo(call));
  }

  #replyTo(call: ModelCall): ModelReply | Promise<ModelReply> {
    const ownReply = replyOfItself(call);
    if (ownReply) return ownReply;
    const fitting = this.#scripts.filter(({ when }) => fits(call, when));
    const script = fitting.find(({ always }) => !always) ?? fitting[0];
    if (script && !script.always) this.#scripts.splice(this.#scripts.indexOf(script), 1);
    return script?.reply ?? {};
  }
}

function fits(call: ModelCall, when: When = {}): boolean {
  if (typeof when === 'function') return when(call);
  return (
    call.key === (when.key ?? call.key) &&
    call.body.model === (when.model ?? call.body.model) &&
    call.feature === (when.feature ?? call.feature) &&
    call.userText.includes(when.textIncludes ?? '')
  );
}

async function send(response: ServerResponse, call: ModelCall, reply: ModelReply): Promise<void> {
  if (reply.hang) return;
  await delay(reply.delayMs);
  if (reply.reset) return drop(response, call);
  if (reply.redirect) {
    response.writeHead(302, { location: reply.redirect }).end();
    return;
  }
  const body = answerBody(call, reply);
  const type = call.body.stream ? 'text/event-stream' : 'application/json';
  const headers = { 'content-type': type, 'content-length': body.length, ...reply.headers };
  response.writeHead(reply.status ?? 200, headers).flushHeaders();
  const end = reply.cut ?? reply.stallAfter ?? body.length;
  const step = reply.chunkBytes ?? Math.max(end, 1);
  for (let start = 0; start < end; start += step) {
    response.write(body.subarray(start, Math.min(start + step, end)));
    if (reply.chunkDelayMs) await delay(reply.chunkDelayMs);
  }
  if (reply.cut !== undefined) drop(response, call);
  else if (reply.stallAfter === undefined) response.end();
}

/** After what was written has left. */
function drop({ socket }: ServerResponse, call: ModelCall): void {
  call.answeredAt = Date.now();
  socket?.destroySoon();
}

function sendJson(response: ServerResponse, status: number, body: unknown): void {
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body));
}

if (import.meta.main) {
  const { values } = parseArgs({ options: { port: { type: 'string', default: '4010' } } });
  const { url } = await startModelServer({ port: Number(values.port) });
  console.log(`A model service answers at ${url}`);
}
