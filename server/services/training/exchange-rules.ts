// How a stored chat reads as questions and answers to learn from. Nothing here asks a model.

export interface ReadMessage {
  /** `inbound` is the customer; anything else is ours. */
  direction: string;
  body: string;
  messageType: string;
  occurredAt: string;
}

/** What customers wrote without a break, and what we answered. */
export interface TrainingExchange {
  conversationId: string;
  inbound: string;
  reply: string;
  /** The customer's first message. */
  occurredAt: string;
  score: number;
}

const mediaLabels: Record<string, string> = {
  image: '[图片]',
  video: '[视频]',
  audio: '[语音]',
  file: '[文件]',
  system: '[系统消息]',
};

/** "[图片]" and its like: there is nothing to read. */
export const isPlaceholder = (text: string) => /^\[[^\]]{1,20}\]$/u.test(text);

export const cleanText = (text: string) => text.replace(/\s+/g, ' ').trim();

/** The text of a message, with a label before everything that isn't text. Reading it again changes nothing. */
export function readableBody({ body, messageType }: Pick<ReadMessage, 'body' | 'messageType'>): string {
  const text = cleanText(body);
  if (messageType === 'text') return text;
  const label = mediaLabels[messageType] ?? `[${messageType}]`;
  if (!text || isPlaceholder(text)) return label;
  return text.startsWith(`${label} `) ? text : `${label} ${text}`;
}

export function isTrainable({ body, messageType }: Pick<ReadMessage, 'body' | 'messageType'>): boolean {
  const text = cleanText(body);
  return messageType !== 'system' && text !== '' && !isPlaceholder(text);
}

/** In the order in which they ended. Questions without an answer, and what we wrote first, teach nothing. */
export function buildExchanges(conversationId: string, messages: readonly ReadMessage[]): TrainingExchange[] {
  const exchanges: Omit<TrainingExchange, 'score'>[] = [];
  let asked: { texts: string[]; at: string } | undefined;
  let open: (typeof exchanges)[number] | undefined;
  for (const message of messages.filter(isTrainable)) {
    const { direction, body, occurredAt } = message;
    if (direction === 'inbound') {
      open = undefined;
      asked ??= { texts: [], at: occurredAt };
      asked.texts.push(body);
    } else if (asked) {
      open = { conversationId, inbound: asked.texts.join('\n'), reply: body, occurredAt: asked.at };
      exchanges.push(open);
      asked = undefined;
    } else if (open) {
      open.reply = `${open.reply}\n${body}`.trim();
    }
  }
  return exchanges.map((exchange) => ({ ...exchange, score: scoreOf(exchange) }));
}

function scoreOf({ inbound, reply }: { inbound: string; reply: string }): number {
  const length = reply.length < 12 ? -30 : reply.length <= 420 ? 30 : 6;
  return (
    length +
    (/[?？]/.test(reply) ? 8 : 0) +
    (/[0-9]/.test(reply) ? 6 : 0) -
    (/https?:\/\//i.test(reply) ? 4 : 0) +
    (inbound.length >= 6 ? 6 : -6) +
    (reply.split('\n').length <= 3 ? 4 : -4)
  );
}
