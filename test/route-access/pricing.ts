import type { AccessRow, AccessWorld } from '../builders/access-world.ts';

export async function rows({ ask }: AccessWorld): Promise<AccessRow[]> {
  const lane = {
    ...{ originPort: 'Ningbo', destinationPort: 'Santos', containerType: '40HQ', unit: 'container' },
    ...{ rate: 2500, currency: 'USD', validFrom: '2026-01-01', validUntil: '2026-01-31' },
  };
  const lanes = '/workbench/lane-rates';
  const { body } = await ask('POST', lanes, lane);
  const override = { base: 'USD', quote: 'CNY', rate: 7 };
  return [
    ['GET', lanes, undefined, 200, 'nothing'],
    ['POST', lanes, lane, 201, 201],
    ['POST', `${lanes}/import`, { rows: [lane] }, 201, 201],
    ['PUT', `${lanes}/${body.id}`, lane, 200, 404],
    ['DELETE', `${lanes}/${body.id}`, undefined, 200, 404],
    ['GET', '/exchange-rates', undefined, 200, 200],
    ['PUT', '/exchange-rates/override', override, 200, 200],
  ];
}
