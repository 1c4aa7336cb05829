/*
 * Runs the context builder and its prompt forms against a real HTTP server on the loopback address
 * that plays the CRM. The helper crm() starts that server with default answers, which a test can
 * replace path by path, and returns a client along with the list of addresses asked for. The tests
 * go from a full match through name and number matching to missing data, failures and time limits.
 * The last one covers the choice of a curation engine and needs no server.
 */
import { createServer } from 'node:http';
import { expect, test } from 'vitest';
import { serve } from '../../../test/builders/loopback-server.ts';
import { holdTimeLimits } from '../../../test/stand-ins/time-limits.ts';
import { verifyCrmToken } from '../../security/session-token.ts';
import { CrmClient } from './crm-client.ts';
import { buildCrmContext } from './crm-context.ts';
import { crmContextPayload, crmContextSystemLines } from './crm-context-prompt.ts';
import { curationEngineLabel, pickCurationProviderId, resolveCurationEngine } from './curation-engine.ts';

const secret = 'shared with the CRM';
const [customersPath, quotesPath, knowledgePath] = [
  '/api/customers',
  '/api/quote-history',
  '/api/agent/knowledge/search',
];

/**
 * With 'silent' the request is taken and never answered.
 */
type Answer = { status?: number; body: string } | 'silent';
const json = (value: unknown): Answer => ({ body: JSON.stringify(value) });

/**
 * The number stands in the second choice of field, whatsapp, and is written with brackets and
 * spaces. Among the activities are a line break, a blank content with the newest date, and eight
 * days in rising order, so that cleaning, filtering, sorting and cutting all have something to do.
 */
const acme = {
  id: 'c-1',
  company: 'ACME Ltd',
  contact: 'Ann',
  country: 'Peru',
  stage: 'quoted',
  whatsapp: '51 (987) 654-321',
  wonDealCount: 2,
  activities: [
    { type: 'call', content: 'Asked for\nsamples', createdAt: '2026-03-02T08:00:00Z' },
    { type: 'call', content: ' ', createdAt: '2026-03-09T08:00:00Z' },
    ...Array.from({ length: 8 }, (_, day) => ({
      content: `Day ${day + 1}`,
      createdAt: `2026-02-0${day + 1}T08:00:00Z`,
    })),
  ],
};

/** The CRM with these answers, and the addresses that it was asked for. */
async function crm(changes: Record<string, Answer> = {}) {
  const answers: Record<string, Answer> = {
    [customersPath]: json({
      customers: [{ id: 'c-2', company: 'Ann', whatsappPhone: '+1 555 0100' }, acme],
    }),
    [quotesPath]: json({
      records: [
        {
          documentNumber: 'Q-7',
          documentType: 'QUOTATION',
          totalAmount: '1250.5',
          currency: 'USD',
          quotedAt: '2026-03-01T00:00:00Z',
          items: [{ product: 'Pump', model: 'P2' }, { product: 'Hose' }],
        },
        { totalAmount: 3 },
      ],
    }),
    [knowledgePath]: json({
      hits: [{ document: { title: 'Terms', content: '30% deposit' }, score: 0.8765 }],
    }),
    ...changes,
  };
  // Filled before the token is checked, so refused requests are listed too.
  const asked: string[] = [];
  const baseUrl = await serve(
    createServer((request, response) => {
      const token = request.headers.authorization?.replace('Bearer ', '') ?? '';
      const path = request.url ?? '';
      asked.push(decodeURIComponent(path));
      const answer = answers[path.split('?')[0] ?? ''];
      // An unknown path and a token that does not verify for u_wang both end in 401. A test that
      // gets its customer has thereby shown that the client signs for the right user.
      if (!answer || verifyCrmToken(secret, token)?.userId !== 'u_wang') return response.writeHead(401).end();
      if (answer !== 'silent') response.writeHead(answer.status ?? 200).end(answer.body);
    }),
  );
  // The slash at the end is there on purpose: if the client kept it, the path would begin with two
  // slashes and find no answer.
  return { asked, client: new CrmClient({ baseUrl: `${baseUrl}/`, jwtSecret: secret }) };
}

test('gathers the history of the customer with this number, and what may answer the question', async () => {
  const { asked, client } = await crm();
  // The name Ann is also the company of c-2, which comes first in the list. Getting c-1 shows that
  // the number goes before the name.
  const context = await buildCrmContext(client, 'u_wang', {
    phone: '+51987654321',
    displayName: 'Ann',
    query: 'What deposit?',
  });
  expect(context).toMatchObject({ matchedBy: 'phone', customer: { id: 'c-1', grade: '' }, errors: [] });
  // Ten activities go in. The blank one is dropped before the cut to eight, so it takes no place
  // although it is the newest, and Day 1 falls off the end.
  expect(context.activities.map(({ content }) => content)).toEqual([
    'Asked for samples',
    ...['Day 8', 'Day 7', 'Day 6', 'Day 5', 'Day 4', 'Day 3', 'Day 2'],
  ]);
  // Quotes and knowledge are asked for at the same time, so their order of arrival is not fixed
  // and the list is sorted. Decoding turns %3F back into "?" but leaves the "+" that stands for a
  // space.
  expect(asked.toSorted()).toEqual([
    `${knowledgePath}?query=What+deposit?&limit=5`,
    `${customersPath}?scope=mine`,
    `${quotesPath}?customerId=c-1&pageSize=6`,
  ]);
  const lines = crmContextSystemLines(context);
  expect(lines.slice(1, 5)).toEqual([
    '- Matched CRM record: ACME Ltd, contact Ann, Peru, stage quoted',
    '- Deals: 0 active (unknown stage), 2 won',
    '- Recent follow-ups (newest first):',
    '  - 2026-03-02 [call] Asked for samples',
  ]);
  // Twelve lines come before: the heading, the record, the deals, the follow-up title and eight
  // follow-ups. The last two are the closing rules. The quote with nothing but an amount is
  // missing, since it has neither number nor items.
  expect(lines.slice(12, -2)).toEqual([
    '- Quote history (the customer may refer to these):',
    '  - 2026-03-01 QUOTATION Q-7 1250.5 USD — Pump / P2; Hose',
    '- Knowledge base excerpts that may answer the question:',
    '  - Terms: 30% deposit',
  ]);
  expect(crmContextPayload(context)).toMatchObject({
    quoteHistory: [{ document: 'QUOTATION Q-7', amount: '1250.5 USD' }],
    knowledge: [{ title: 'Terms', module: '', content: '30% deposit' }],
  });
});

// Case does not matter, but the name has to be whole: "ACME" is not "ACME Ltd".
test.each([
  ['acme ltd', 'name', 'c-1'],
  ['ACME', 'none', undefined],
])('a customer named %s is matched by %s', async (displayName, matchedBy, id) => {
  const { client } = await crm();
  const context = await buildCrmContext(client, 'u_wang', { displayName });
  expect([context.matchedBy, context.customer?.id]).toEqual([matchedBy, id]);
});

test('a customer is found by the number as people dial it', async () => {
  // Stored are the digits 5511987654321, asked for is 551187654321, one 9 shorter. Only the other
  // forms of a number bring the two together.
  const customers = [{ id: 'c-2', whatsappPhone: '+55 11 98765-4321' }];
  const { client } = await crm({ [customersPath]: { body: JSON.stringify({ customers }) } });
  const context = await buildCrmContext(client, 'u_wang', { phone: '+551187654321' });
  expect(context).toMatchObject({ matchedBy: 'phone', customer: { id: 'c-2' } });
});

test('says what is missing, and warns the model of a customer without history', async () => {
  const { asked, client } = await crm();
  const nobody = await buildCrmContext(client, 'u_wang', {});
  expect(nobody.errors).toEqual(['现场对话里没有可用来认客户的号码或名字']);
  // The customer list is read even when the question holds nothing to match by. Without a query,
  // no knowledge is searched.
  expect(asked).toEqual([`${customersPath}?scope=mine`]);
  expect([crmContextSystemLines(nobody), crmContextPayload(nobody)]).toEqual([[], null]);

  // The number fits nobody, but the query still finds knowledge. The context is therefore not
  // empty, and the warning is written.
  const stranger = await buildCrmContext(client, 'u_wang', { phone: '+44 20', query: 'Deposit?' });
  expect(stranger.errors).toEqual(['CRM 里没有匹配到这个客户的档案']);
  expect(crmContextSystemLines(stranger)[1]).toContain('do NOT invent');
  expect(crmContextPayload(stranger)).toMatchObject({ matchedBy: 'none', customer: null });

  // Without a secret the client is not configured, so the reason comes back before any request is
  // made.
  const unset = new CrmClient({ baseUrl: 'http://127.0.0.1' });
  expect((await buildCrmContext(unset, 'u_wang', {})).errors).toEqual([
    'CRM 签名密钥未配置（CRM_JWT_SECRET）',
  ]);
  expect((await buildCrmContext(undefined, 'u_wang', {})).errors).toEqual(['插件未接入 CRM 通道']);
});

test('keeps what it has when the CRM fails, with the reason', async () => {
  // The body of the failed answer must not turn up in the errors, which are compared word for word
  // below.
  const { client } = await crm({
    [quotesPath]: { status: 500, body: 'a secret of the CRM' },
    [knowledgePath]: { body: '<html>' },
  });
  const context = await buildCrmContext(client, 'u_wang', { phone: '51987654321', query: 'Deposit?' });
  expect(context).toMatchObject({ customer: { id: 'c-1' }, quotes: [], knowledge: [] });
  expect(context.errors).toEqual([
    `CRM 返回 HTTP 500（${quotesPath}）`,
    `CRM 返回的不是 JSON（${knowledgePath}）`,
  ]);
});

test('waits for a silent CRM no longer than its time limit', async () => {
  const endTimeLimits = holdTimeLimits();
  const { asked, client } = await crm({ [customersPath]: 'silent' });
  // Not awaited yet, because it cannot settle until the time limits are ended below.
  const context = buildCrmContext(client, 'u_wang', { phone: '51987654321' });
  // The request has to reach the server first. If the limit ended earlier, the fetch could be
  // aborted before anything was asked.
  await expect.poll(() => asked).toHaveLength(1);
  endTimeLimits();
  // There is one error only: a list that could not be read gives no ground to say that the
  // customer is not in it.
  expect((await context).errors).toEqual([`CRM 请求失败（${customersPath}）：The time is up`]);
});

test('summaries are written by what is there', () => {
  const profiles = [
    { id: 'off', enabled: false, lastTestStatus: 'success' as const },
    { id: 'new', enabled: true, lastTestStatus: 'untested' as const },
    { id: 'good', enabled: true, lastTestStatus: 'success' as const },
  ];
  const pick = (...candidates: string[]) => pickCurationProviderId({ profiles, candidates });
  // Unknown and disabled candidates are passed over, which leaves 'new'. When no candidate is
  // usable, the choice falls on 'good', which passed its test, although 'new' stands before it.
  expect([pick('gone', 'off', 'new'), pick('off')]).toEqual(['new', 'good']);
  expect(pickCurationProviderId({ profiles: profiles.slice(0, 1), candidates: ['off'] })).toBeNull();

  const engine = (cliAvailable: boolean, aiAvailable: boolean, providerId: string | null) =>
    curationEngineLabel(resolveCurationEngine({ cliAvailable, aiAvailable, providerId }), 'M1');
  // The local CLI wins when both are available, and an available AI without a provider counts as
  // no model.
  expect([engine(true, true, 'new'), engine(false, true, 'new'), engine(false, true, null)]).toEqual([
    '本机 CLI 托管',
    'AI 模型 · M1',
    '未配置模型',
  ]);
});
