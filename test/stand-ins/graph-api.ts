import { createHmac, randomInt, randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type RequestListener, type Server } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { certificate, certificateKey } from './certificate.ts';

/** An answer instead of Meta's usual one; `cut` ends the connection without a word. */
export type GraphAnswer = { status?: number; headers?: Record<string, string>; body?: unknown } | 'cut';

/** What Meta says to a token that ran out or was withdrawn. The status is not always the same; the header is. */
export function tokenRefusal(status = 401): GraphAnswer {
  const message = 'Error validating access token: Session has expired.';
  return {
    status,
    headers: { 'www-authenticate': `OAuth "Facebook Platform" "invalid_token" "${message}"` },
    body: { error: { message, type: 'OAuthException', code: 190, error_subcode: 463 } },
  };
}

interface GraphRequest {
  /** What is asked for, without the version: "100/messages". */
  resource: string;
  query: URLSearchParams;
  /** The fields of a JSON body, or of a form. */
  body: Record<string, unknown>;
}

/**
 * Meta for tests: the Graph API of one business with one number, and the sender of its webhooks. It listens on this
 * machine only.
 */
export class GraphApi {
  readonly appSecret = 'the secret of the app';
  readonly accessToken = 'the token of the number';
  readonly wabaId = String(randomInt(1e9, 1e10));
  readonly phoneNumberId = String(randomInt(1e9, 1e10));
  /** What Meta says of the number. */
  readonly number = {
    display_phone_number: `+49 (${randomInt(100, 1000)}) ${randomInt(1e6, 1e7)}-0`,
    verified_name: 'Velmora',
    quality_rating: 'GREEN',
  };
  /** All that has reached it. */
  readonly requests: GraphRequest[] = [];
  /** Lets a test answer a request itself, or take its time first. */
  answer: (request: GraphRequest) => GraphAnswer | undefined | Promise<GraphAnswer | undefined> = () =>
    undefined;
  readonly #server: Server;

  /** With `isSecure` it can speak for Meta's own address, to those who trust the stand-ins. */
  constructor({ isSecure = false } = {}) {
    const serve: RequestListener = async (request, response) => {
      const asked = await read(request);
      this.requests.push(asked);
      const answer = (await this.answer(asked)) ?? this.#usualAnswer(request, asked);
      if (answer === 'cut') return request.socket.destroy();
      const { status = 200, headers, body = {} } = answer;
      response.writeHead(status, { 'content-type': 'application/json', ...headers });
      return response.end(typeof body === 'string' ? body : JSON.stringify(body));
    };
    this.#server = isSecure
      ? createSecureServer({ cert: certificate, key: certificateKey }, serve)
      : createServer(serve);
  }

  /** Gives its port. */
  async listen(): Promise<number> {
    this.#server.listen(0, '127.0.0.1');
    await once(this.#server, 'listening');
    return (this.#server.address() as AddressInfo).port;
  }

  close(): void {
    this.#server.close();
    this.#server.closeAllConnections();
  }

  /** The messages that have reached it, whatever it answered. */
  get messages(): Record<string, unknown>[] {
    return this.requests.filter(({ resource }) => resource.endsWith('/messages')).map(({ body }) => body);
  }

  /**
   * Those that come to a customer. The id of one who hides their number belongs into `recipient`: as `to` it is taken
   * for a number that nobody has, and answered like any other.
   */
  get delivered(): Record<string, unknown>[] {
    return this.messages.filter(({ to, recipient }) =>
      to === undefined ? /^[A-Z]{2}\.\w/.test(String(recipient)) : /^\d{8,15}$/.test(String(to)),
    );
  }

  /** Brings a webhook to the address, signed by the app; gives what Meta would see of the answer. */
  async deliver(url: string, payload: unknown, headers: Record<string, string> = {}) {
    const body = typeof payload === 'string' ? payload : JSON.stringify(payload);
    const response = await fetch(url, {
      method: 'POST',
      headers: { 'content-type': 'application/json', 'x-hub-signature-256': this.sign(body), ...headers },
      body,
    });
    return { status: response.status, text: await response.text() };
  }

  sign(body: string): string {
    return `sha256=${createHmac('sha256', this.appSecret).update(body).digest('hex')}`;
  }

  /** The payload of a webhook about the number. */
  report(value: object, { wabaId = this.wabaId, phoneNumberId = this.phoneNumberId } = {}) {
    const metadata = { phone_number_id: phoneNumberId };
    return {
      object: 'whatsapp_business_account',
      entry: [{ id: wabaId, changes: [{ field: 'messages', value: { metadata, ...value } }] }],
    };
  }

  #usualAnswer({ headers }: IncomingMessage, { resource, query, body }: GraphRequest): GraphAnswer {
    if (headers.authorization !== `Bearer ${this.accessToken}`) return tokenRefusal();
    const id = this.phoneNumberId;
    switch (resource) {
      case id:
        return { body: { id, ...this.number } };
      case `${this.wabaId}/phone_numbers`:
        return { body: { data: [{ id: '99' }, { id }].slice(0, Number(query.get('limit'))) } };
      case `${id}/media`:
        if (!isTaken(body)) return { status: 400 };
        return { body: { id: `media-${randomUUID()}` } };
      case `${id}/messages`:
        return { body: { messages: [{ id: `wamid.${randomUUID()}` }] } };
      default:
        return { status: 400 };
    }
  }
}

/** It takes a few kinds of each, and pictures and videos up to a size. */
function isTaken({ type, file }: Record<string, unknown>): boolean {
  if (!(file instanceof Blob)) return false;
  if (type === 'document') return /^(audio|text\/plain|application\/(pdf|msword|vnd\.))/.test(file.type);
  if (type === 'image') return /^image\/(jpeg|png)$/.test(file.type) && file.size <= 5 * 1024 * 1024;
  return type !== 'video' || (/^video\/(mp4|3gpp)$/.test(file.type) && file.size <= 16 * 1024 * 1024);
}

async function read(request: IncomingMessage): Promise<GraphRequest> {
  const { pathname, searchParams: query } = new URL(request.url ?? '', 'http://localhost');
  const resource = pathname.replace(/^\/v\d+\.\d+\//, '');
  const content = await buffer(request);
  const type = request.headers['content-type'] ?? '';
  if (content.length === 0) return { resource, query, body: {} };
  if (type === 'application/json') return { resource, query, body: JSON.parse(content.toString()) };
  const form = await new Response(content, { headers: { 'content-type': type } }).formData();
  return { resource, query, body: Object.fromEntries(form) };
}
