import { afterAll, expect, test } from 'vitest';
import { buildFreight } from '../../../test/builders/freight.ts';
import { serverRoutes } from '../../../test/builders/server-routes.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { startModelServer } from '../../../test/stand-ins/model-server.ts';
import { startPricingServices } from '../../../test/stand-ins/pricing-services.ts';
import { findRebate, searchHsCodes, verifyHsCode } from './hs-lookup.ts';

const core = await serverRoutes(await testDatabase(), { allowPrivateAiEndpoints: true });
const models = await startModelServer();
afterAll(() => models.close());

const cup = { HSCode: '9617002000', Name: '保温杯', ExportTaxRebateRate: '13%' };

/** A tariff that knows the cup, one expired code, and one that has moved. */
async function openTariff() {
  const services = await startPricingServices();
  services.known.tariff = {
    '9617002000': cup,
    '9617001900': { ...cup, HSCode: '9617001900', Status: 2 },
    '9617001100': cup,
    保温杯: [
      { ...cup, HSCode: '9617001900', Status: 2, InstanceName: '保温杯' },
      { ...cup, HSCode: '9617001100', ExportTaxRebateRate: '' },
      cup,
      cup,
    ],
  };
  return { services, sources: buildFreight({ services: services.url }).sources('anna') };
}

test('a search shows every code, and only the detail of a code gives its rate', async () => {
  const { services, sources } = await openTariff();
  const { candidates } = await searchHsCodes(sources, '保温杯');
  expect(candidates.map(({ code, disabledReason }) => [code, disabledReason])).toEqual([
    ['9617002000', ''],
    ['9617001900', '编码已过期'],
    ['9617001100', '退税率缺失'],
  ]);
  expect(await verifyHsCode(sources, '9617002000', 9)).toMatchObject({
    changed: true,
    candidate: { rebateRate: 13, regulatory: '未列明' },
  });
  for (const code of ['9617001900', '9617001100']) {
    expect(await verifyHsCode(sources, code)).toMatchObject({ candidate: null, source: 'unavailable' });
  }
  services.mood = 'nonsense';
  expect(await searchHsCodes(sources, '水泵')).toMatchObject({ source: 'unavailable' });
  expect((await searchHsCodes(sources, '保温杯')).candidates).toHaveLength(3);
  expect(await searchHsCodes(buildFreight({}).sources('anna'), '保温杯')).toMatchObject({
    source: 'missing',
  });
});

test('a model only names codes, and those that the tariff doesn’t confirm are dropped', async () => {
  const { sources } = await openTariff();
  const find = (code?: string) => findRebate(core, sources, 'anna', { query: '保温杯', code });
  expect((await find()).message).toContain('未配置主模型');
  expect((await find('9617002000')).candidates).toMatchObject([{ rebateRate: 13 }]);
  await core.repository.createAiProfile({
    name: 'Ours',
    kind: 'openai',
    model: 'm-1',
    baseUrl: models.url,
    ownerUserId: 'anna',
    apiKeyCipher: core.encryption.encrypt('k'),
  });
  const named = (...codes: string[]) => ({ candidates: codes.map((code) => ({ code, reason: '杯' })) });
  models.answer({ content: `\`\`\`json\n${JSON.stringify(named('9617001900', '9617002000'))}\n\`\`\`` });
  expect((await find()).candidates).toMatchObject([{ code: '9617002000', reason: '杯' }]);
  models.answer({ content: named('9617.0020.00') });
  expect((await find()).candidates).toMatchObject([{ code: '9617002000' }]);
  for (const content of ['none', named('9617'), { candidates: [{ ...cup, code: cup.HSCode, reason: '' }] }]) {
    models.answer({ content });
    expect((await find()).message).toContain('未获取到可靠的模型候选');
  }
});
