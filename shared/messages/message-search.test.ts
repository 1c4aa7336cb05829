import { expect, test } from 'vitest';
import type { Translation } from '../types.ts';
import { messageSearchExcerpt } from './message-search.ts';

const translation = (status: Translation['status'], translatedText: string) =>
  ({ status, translatedText }) as Translation;

const message = {
  body: `${'x'.repeat(30)} please quote CIF Hamburg ${'y'.repeat(200)}`,
  revokedAt: null,
  translations: [translation('failed', '汉堡'), translation('translated', '请报汉堡到岸价')],
};

test('a search finds a message by its own words first, then by a finished translation', () => {
  const hit = messageSearchExcerpt(message, ' cif ');
  expect(hit?.label).toBe('原文');
  expect(hit?.excerpt).toHaveLength(140);
  expect(hit?.excerpt.indexOf('CIF')).toBe(25);
  expect(hit?.isCut).toEqual({ before: true, behind: true });
  expect(messageSearchExcerpt(message, '汉堡')).toEqual({
    label: '译文',
    excerpt: '请报汉堡到岸价',
    isCut: { before: false, behind: false },
  });
  const cheerful = { ...message, body: `${'👍'.repeat(20)}ok${'👍'.repeat(80)}` };
  expect(messageSearchExcerpt(cheerful, 'ok')?.excerpt).toBe(`${'👍'.repeat(12)}ok${'👍'.repeat(56)}`);
  const named = (fileName: string) => {
    const media = { fileName, mimeType: '', sizeBytes: 1, available: true, expiresAt: null };
    return messageSearchExcerpt(
      { ...message, media, messageType: 'image', providerMessageId: '3EB085' },
      '85',
    );
  };
  expect(named('PO-85.jpg')?.label).toBe('文件名');
  expect(named('image-3EB085.jpg')).toBeUndefined();
  expect(messageSearchExcerpt(message, ' ')).toBeUndefined();
  expect(messageSearchExcerpt({ ...message, revokedAt: '2025-03-18' }, 'cif')).toBeUndefined();
});
