/** What the product asks a model for, as far as the request alone tells it. */
export type Feature =
  'probe' | 'summary' | 'draft' | 'explanation' | 'reception' | 'translation' | 'structured' | 'other';

export interface ModelRequest {
  feature: Feature;
  body: {
    model?: string;
    messages?: { role: string; content: unknown }[];
    temperature?: number;
    max_tokens?: number;
    thinking?: { type: string };
    stream?: boolean;
  };
  userText: string;
  /** The user's text as the JSON that it holds, if it does. */
  userJson: unknown;
}

/** What a request is answered with; without a field, the usual answer to it. */
export interface ModelReply {
  /** A text, a list of text parts, or a value that is sent as JSON text. */
  content?: unknown;
  finish?: string | null;
  refusal?: string;
  toolCalls?: unknown[];
  /** How many choices there are. */
  choices?: number;
  /** `null` leaves it out. */
  usage?: object | null;
  status?: number;
  headers?: Record<string, string>;
  /** Stands in place of the choices, also with a status of 200. */
  error?: { code?: string; type?: string; message?: string };
  /** The exact body. */
  raw?: string;
  /** Pads the body to this size. */
  bytes?: number;
  /** Ends the connection after so many bytes of the body. */
  cut?: number;
  /** Stops after so many bytes of the body and keeps the connection open. */
  stallAfter?: number;
  delayMs?: number;
  chunkBytes?: number;
  chunkDelayMs?: number;
  /** A path of this server. */
  redirect?: string;
  /** Drops the connection without an answer. */
  reset?: boolean;
  /** Never answers. */
  hang?: boolean;
}

export function readRequest(content: string): ModelRequest {
  const body = (parsed(content) ?? {}) as ModelRequest['body'];
  const given = body.messages?.findLast(({ role }) => role === 'user')?.content ?? '';
  const userText = typeof given === 'string' ? given : JSON.stringify(given);
  const userJson = parsed(userText);
  return { feature: featureOf(body, userText, userJson), body, userText, userJson };
}

function parsed(content: string): unknown {
  try {
    return JSON.parse(content);
  } catch {
    return undefined;
  }
}

function featureOf(body: ModelRequest['body'], userText: string, userJson: unknown): Feature {
  const { messages = [], temperature, max_tokens: limit } = body;
  if (messages.length === 1 && userText === 'Reply with OK.') return 'probe';
  if (limit === 200) return 'summary';
  if ((limit === 600 || limit === 1200) && Object(userJson).availableRefs) return 'draft';
  if (limit === 300) return 'explanation';
  if (limit === 1600) return 'reception';
  if (userText.startsWith('Translate from ')) return 'translation';
  return temperature === 0 && limit === undefined ? 'structured' : 'other';
}

/**
 * What a service makes of a request before any script: one that has switched the model off refuses it, and a model that
 * thinks first has used up a short answer's tokens by then, unless it was told not to think. Some can't do without.
 */
export function replyOfItself({ body }: ModelRequest): ModelReply | undefined {
  const { model = '', max_tokens: limit = Number.POSITIVE_INFINITY, thinking } = body;
  const refuse = (message: string) => {
    const error = { code: 'invalid_request_error', type: 'invalid_request_error', message };
    return { status: 400, error };
  };
  if (model === 'deepseek-chat') {
    return refuse('The supported API model names are deepseek-flash or deepseek-pro, but you passed it.');
  }
  if (!/deepseek|doubao-seed/.test(model)) return undefined;
  if (thinking?.type !== 'disabled') return limit < 1000 ? { content: '', finish: 'length' } : undefined;
  return model.endsWith('-thinking')
    ? refuse('Unsupported thinking type for the current model: disabled')
    : undefined;
}

export function answerBody(request: ModelRequest, reply: ModelReply): Buffer {
  const usual = () => (request.body.stream ? events(request, reply) : completion(request, reply));
  const body = Buffer.from(reply.raw ?? usual());
  return Buffer.concat([body, Buffer.alloc(Math.max(0, (reply.bytes ?? 0) - body.length), ' ')]);
}

function completion(request: ModelRequest, reply: ModelReply): string {
  if (reply.error) return JSON.stringify({ error: reply.error });
  const { finish = 'stop', refusal, toolCalls, choices = 1, usage } = reply;
  const message = { role: 'assistant', content: contentOf(request, reply), refusal, tool_calls: toolCalls };
  const usualUsage = { prompt_tokens: 20, completion_tokens: 10, total_tokens: 30 };
  return JSON.stringify({
    object: 'chat.completion',
    model: request.body.model,
    choices: Array.from({ length: choices }, (_, index) => ({ index, message, finish_reason: finish })),
    usage: usage === null ? undefined : { ...usualUsage, ...usage },
  });
}

function events(request: ModelRequest, reply: ModelReply): string {
  const choices = [
    { index: 0, delta: { content: contentOf(request, reply) }, finish_reason: null },
    { index: 0, delta: {}, finish_reason: reply.finish ?? 'stop' },
  ];
  const chunks = choices.map((choice) => JSON.stringify({ choices: [choice] }));
  return [...chunks, '[DONE]'].map((data) => `data: ${data}\n\n`).join('');
}

function contentOf({ feature, userText }: ModelRequest, reply: ModelReply): unknown {
  const { content = usualContent(feature, userText) } = reply;
  const isText = typeof content === 'string' || content === null;
  const isParts = Array.isArray(content) && content.every((part) => Object(part).type === 'text');
  return isText || isParts ? content : JSON.stringify(content);
}

/** A content that the feature can use; a value stands for its JSON text. */
function usualContent(feature: Feature, userText: string): unknown {
  switch (feature) {
    case 'probe':
      return 'OK';
    case 'translation':
      return `[译] ${userText.slice(userText.indexOf('\n\n') + 2)}`;
    case 'summary':
      return { lines: ['需求：询问产品', '进展：已回复', '待核实：数量'] };
    case 'draft':
      return {
        stage: '询盘',
        stageReason: '客户在询问产品',
        concern: '规格是否合适',
        missing: ['需要多少数量'],
        drafts: [
          { tone: 'steady', text: 'Which specification do you need?', note: '确认需求' },
          { tone: 'push', text: 'Would you like to see our specification sheet?', note: '推进资料' },
        ],
        refs: [],
      };
    case 'explanation':
      return { question: '客户在询问产品', subtext: '可能正在比较供应商', caution: '价格需与工厂确认' };
    case 'reception':
      return {
        action: 'reply',
        reply: 'Thank you for your message. Which product are you interested in?',
        summary: '客户来询，已请其说明产品',
        reason: '需要先了解需求',
        sources: [],
        imageProductId: null,
        selectedProductId: null,
        needsHuman: false,
      };
    case 'structured':
      return { reply: 'Which product do you need?', replyZh: '您需要哪款产品？', confidence: 0.8 };
    case 'other':
      return {};
  }
}
