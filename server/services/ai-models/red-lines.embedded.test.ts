import { afterAll, expect, test } from 'vitest';
import { openReception } from '../../../test/builders/reception.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { startModelServer } from '../../../test/stand-ins/model-server.ts';

const database = await testDatabase();
const models = await startModelServer();
afterAll(() => models.close());

const question =
  'Is the A100 food grade? 10 000+ 500 pcs. Call +49 170 1234567 or write to ivan@buyer.example';

test.each([true, false])('how to reach a customer stays here: %s', async (excludeContactDetails) => {
  models.reset();
  const { ask, write, until, conversation, addProduct, settings } = await openReception(database, models);
  await addProduct({ model: 'A100', prohibited: ['food grade'] });
  await addProduct({ model: 'B200' });
  const privacy = { prohibited: ['Free samples'], excludePriceScreenshots: true, excludeContactDetails };
  await ask('PATCH', '/workbench/settings/privacy', privacy);
  const { providerId } = settings;
  await ask('PUT', '/auto-chat/settings', { enabled: false, mode: 'off', engine: 'ai', providerId });
  await ask('PUT', '/ai/default-provider', { providerId });

  const forbidden = 'Yes, it is food grade. Which colour do you need for the kitchen?';
  const drafts = [
    { tone: 'steady', text: forbidden, note: '确认' },
    { tone: 'push', text: 'Shall we send free samples of the lamp to you this week?', note: '推进' },
  ];
  const draft = { stage: '询盘', stageReason: '询价', concern: '材质', missing: ['数量'], refs: [], drafts };
  models.always({ content: draft }, { feature: 'draft' });
  const answer = { action: 'reply', reply: forbidden, summary: '客户询问材质' };
  models.always({ content: answer }, { feature: 'reception' });
  models.always({ content: { reply: forbidden, confidence: 0.9 } }, { feature: 'structured' });

  await write(question);
  expect(await until('review')).toMatchObject({
    handoffReason: '回复含禁答项「food grade」',
    reply: expect.stringContaining('I have noted your request'),
  });
  const { id, contactPhone: phone } = await conversation();
  const drafted = await ask('POST', `/conversations/${id}/ai-draft`, { trigger: 'manual' });
  expect(JSON.stringify(drafted.body.result.drafts)).not.toMatch(/food grade|free samples/);
  const messages = [{ direction: 'inbound', body: question }];
  const composed = await ask('POST', '/auto-chat/compose', { messages, contact: { phone } });
  expect(composed.body).toMatchObject({ blocked: true, reason: '回复含禁答项「food grade」' });

  const read = models.calls().map(({ body }) => JSON.stringify(body.messages));
  expect(read).toHaveLength(3);
  for (const text of read) {
    for (const kept of ['10 000+ 500 pcs', 'Free samples', 'A100：food grade']) expect(text).toContain(kept);
    expect([text.includes('1234567'), text.includes('ivan@buyer')]).toEqual([
      !excludeContactDetails,
      !excludeContactDetails,
    ]);
  }
  expect(read.some((text) => text.includes(phone.slice(1)))).toBe(!excludeContactDetails);
});
