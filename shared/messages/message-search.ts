import type { Message } from '../types.ts';

interface MessageHit {
  label: '原文' | '译文' | '文件名';
  excerpt: string;
  /** Whether the text goes on before and behind the excerpt: one that begins with "200" may come from "1,200". */
  isCut: { before: boolean; behind: boolean };
}

type Searched = Pick<Message, 'body' | 'revokedAt' | 'translations'> &
  Partial<Pick<Message, 'media' | 'messageType' | 'providerMessageId'>>;

/** Where a message holds the text: in its own words first, else in a translation or the name of its file. */
export function messageSearchExcerpt(message: Searched, search: string): MessageHit | undefined {
  const wanted = search.trim().toLowerCase();
  if (!wanted || message.revokedAt) return undefined;
  const translated = message.translations
    .filter(({ status }) => status === 'translated')
    .map(({ translatedText }) => ({ label: '译文' as const, text: translatedText ?? '' }));
  const texts = [
    { label: '原文' as const, text: message.body },
    ...translated,
    { label: '文件名' as const, text: fileNameOf(message) },
  ];
  for (const { label, text } of texts) {
    const place = text.toLowerCase().indexOf(wanted);
    if (place === -1) continue;
    const start = Math.max(0, place - 25);
    const end = start + 140;
    const isCut = { before: start > 0, behind: end < text.length };
    return { label, excerpt: withoutHalves(text.slice(start, end)), isCut };
  }
  return undefined;
}

/** Pictures come without a name: what they are called here is made of the message's id. */
function fileNameOf({ media, messageType, providerMessageId }: Searched): string {
  const { fileName = '' } = media ?? {};
  return fileName.startsWith(`${messageType}-${providerMessageId}`) ? '' : fileName;
}

/** An emoji that a cut went through would show as a question mark. */
function withoutHalves(excerpt: string): string {
  return excerpt.replace(/^[\uDC00-\uDFFF]|[\uD800-\uDBFF]$/g, '');
}
