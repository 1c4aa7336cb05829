import { expect, test } from 'vitest';
import { publicWebhookUrl } from './public-webhook-url.ts';

const path = '/api/webhooks/meta/k1';

test.each([
  ['https://crm.example.com', 'https://crm.example.com/api/webhooks/meta/k1'],
  [' https://crm.example.com:8443/desk/ ', 'https://crm.example.com:8443/desk/api/webhooks/meta/k1'],
  ['https://crm.example.com//', 'https://crm.example.com/api/webhooks/meta/k1'],
  [
    'https://crm.example.com//desk.example.org',
    'https://crm.example.com//desk.example.org/api/webhooks/meta/k1',
  ],
  ['https://8.8.8.8', 'https://8.8.8.8/api/webhooks/meta/k1'],
  ['http://crm.example.com', undefined],
  ['https://user:secret@crm.example.com', undefined],
  ['https://crm.example.com/?a=1', undefined],
  ['https://crm.example.com/#a', undefined],
  ['https://crm', undefined],
  ['https://office.lan.', undefined],
  ['https://[::1]', undefined],
  ['https://192.168.1.4', undefined],
  ['https://172.31.0.1', undefined],
  ['https://100.64.0.1', undefined],
  ['crm.example.com', undefined],
])('Meta reaches %s at %s', (base, address) => {
  expect(publicWebhookUrl(path, base)).toBe(address);
});

test('only the path of a webhook is put behind the base', () => {
  for (const wrong of ['/api/health', `${path}/../x`, `${path}?a`, `${path}\\x`]) {
    expect(publicWebhookUrl(wrong, 'https://crm.example.com')).toBeUndefined();
  }
});
