import { afterEach, expect, test, vi } from 'vitest';
import type { Message, Translation } from '../../../shared/types.ts';
import { queryClient } from '../../api/query-client.ts';
import { queryKeys } from '../../api/query-keys.ts';
import { needsTranslation } from './known-translation.ts';
import { requestTranslation, shownTranslation } from './message-translations.ts';

afterEach(() => {
  vi.restoreAllMocks();
  queryClient.clear();
});

const target = { targetLanguage: 'zh-CN', providerId: 'p', model: 'new' };

function translation(given: Partial<Translation>): Translation {
  const made = { profileId: 'p', model: 'new', targetLanguage: 'zh-CN', trigger: 'automatic' };
  const state = {
    messageId: 'm',
    status: 'translated',
    editedByUser: false,
    updatedAt: new Date().toISOString(),
  };
  return { id: given.translatedText, ...made, ...state, ...given } as Translation;
}

function message(given: Partial<Message>): Message {
  const usual = { id: 'm', accountId: 'a', conversationId: 'c', direction: 'inbound', messageType: 'text' };
  return { ...usual, body: 'Hello', revokedAt: null, translations: [], ...given } as Message;
}

const own = translation({ translatedText: '校对', editedByUser: true, model: 'old' });
const machine = translation({ translatedText: '机器' });
const anHourAgo = new Date(Date.now() - 3_600_000).toISOString();

test.each<{ name: string; given: Partial<Message>; model?: undefined; shown: string | undefined }>([
  {
    name: 'the user’s own words outlive the model they were made with',
    given: { translations: [own, machine] },
    shown: '校对',
  },
  {
    name: 'and the service',
    given: { translations: [{ ...own, profileId: 'former' }, machine] },
    shown: '校对',
  },
  {
    name: 'the latest of the user’s own versions counts',
    given: {
      translations: [own, translation({ translatedText: '旧', editedByUser: true, updatedAt: anHourAgo })],
    },
    shown: '校对',
  },
  {
    name: 'what another model or service made is made anew',
    given: {
      translations: [
        translation({ translatedText: '旧', model: 'old' }),
        translation({ translatedText: '别', profileId: 'other' }),
      ],
    },
    shown: undefined,
  },
  {
    name: 'without any model it stays readable',
    given: { translations: [translation({ translatedText: '旧', model: 'old', profileId: 'gone' })] },
    model: undefined,
    shown: '旧',
  },
  {
    name: 'what was sent is translated on request only',
    given: { direction: 'outbound', translations: [machine] },
    shown: undefined,
  },
  {
    name: 'one that is being made',
    given: { translations: [translation({ status: 'pending' })] },
    shown: 'pending',
  },
  {
    name: 'one whose server was ended can be asked for again',
    given: { translations: [translation({ status: 'pending', updatedAt: anHourAgo })] },
    shown: undefined,
  },
])('$name', ({ given, shown, ...changed }) => {
  const result = shownTranslation(message(given), { ...target, ...changed });
  expect(result?.status === 'translated' ? result.translation.translatedText : result?.status).toBe(shown);
});

test('an answer that somebody else is still making does not hide the outcome', async () => {
  const pending = translation({ id: 't', status: 'pending' });
  const fetched = vi.spyOn(window, 'fetch').mockImplementation(async () => Response.json(pending));
  const read = () => queryClient.getQueryData<Message[]>(queryKeys.messages('c'))?.[0] ?? message({});
  queryClient.setQueryData(queryKeys.messages('c'), [message({})]);
  await requestTranslation(read(), target);
  expect(shownTranslation(read(), target)).toEqual({ status: 'pending' });
  await requestTranslation(read(), target);
  expect(fetched).toHaveBeenCalledTimes(2);
  const failed = translation({ id: 't', status: 'failed', error: 'AI request failed' });
  const later = message({ translations: [failed] });
  expect(shownTranslation(later, target)).toEqual({
    status: 'failed',
    error: '翻译失败：无法连接模型服务，请检查地址、网络与代理设置',
  });
});

test('a translation is shown though the page’s own request for it was lost on its way', async () => {
  vi.spyOn(window, 'fetch').mockRejectedValue(new TypeError('Failed to fetch'));
  await requestTranslation(message({}), target);
  expect(shownTranslation(message({}), target)).toMatchObject({ status: 'failed' });
  const later = message({ translations: [machine] });
  expect(shownTranslation(later, target)).toEqual({ status: 'translated', translation: machine });
});

test('the server is named no language that it refuses: the user’s preference holds by itself', async () => {
  const fetched = vi.spyOn(window, 'fetch').mockResolvedValue(Response.json(machine));
  await requestTranslation(message({}), { ...target, targetLanguage: 'en-GB' });
  expect(JSON.parse(String(fetched.mock.calls[0]?.[1]?.body))).toEqual({ providerId: 'p' });
});

test('only text in another language needs a translation', () => {
  const needing = (given: Partial<Message>, language = 'zh-CN') => needsTranslation(message(given), language);
  expect(needing({})).toBe(true);
  expect(needing({}, 'en-US')).toBe(false);
  expect(needing({ body: 'How much 蓝牙耳机?' })).toBe(true);
  expect(needing({ messageType: 'file', body: '5000 pieces, not 500' })).toBe(true);
  for (const given of [
    { body: '你好' },
    { body: '12,5 ✓' },
    { revokedAt: 'now' },
    { messageType: 'file', body: 'list.pdf' },
    { messageType: 'file', body: 'list', media: { fileName: 'list' } },
  ]) {
    expect([given, needing(given as Partial<Message>)]).toEqual([given, false]);
  }
});
