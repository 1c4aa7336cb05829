import type { Message } from '../types.ts';

/** "[图片]" or "[按钮回复] …": it stands for what can't be shown, or for a choice that we offered. */
const placeholder = /^\[[^\]]*\p{Script=Han}[^\]]*\]/u;
const fileName = /\.[a-z0-9]{2,5}$/i;

/** What the writer of a message has put into words; nothing where its text only stands for an attachment, or names it. */
export function ownWords({ messageType, body }: Pick<Message, 'messageType' | 'body'>): string {
  const isStandIn = placeholder.test(body) || (messageType !== 'text' && fileName.test(body.trim()));
  return isStandIn ? '' : body;
}

/** Whether there is something to be read: a text, or words beside a picture or file. */
export function isWritten(
  message: Pick<Message, 'messageType' | 'body'> & Partial<Pick<Message, 'media'>>,
): boolean {
  const { messageType, body, media } = message;
  return messageType === 'text' || (body !== media?.fileName && ownWords(message) !== '');
}
