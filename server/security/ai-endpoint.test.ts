import { expect, test } from 'vitest';
import { modelEndpoint } from './ai-endpoint.ts';
import { publicWebAddress } from './public-address.ts';

test.each([
  ['https://models.example', 'https://models.example/v1/chat/completions'],
  ['https://8.8.8.8/v1', 'https://8.8.8.8/v1/chat/completions'],
  ['https://[2606:4700::1111]/v1', 'https://[2606:4700::1111]/v1/chat/completions'],
  ['https://localhost.example/v1', 'https://localhost.example/v1/chat/completions'],
  ['http://models.example', 'Base URL 必须使用 HTTPS'],
  ['http://192.168.1.10/v1', '这个地址指向内网'],
  ['https://127.1', '这个地址指向内网'],
  ['https://2130706433', '这个地址指向内网'],
  ['https://LOCALHOST.:8080', '这个地址指向内网'],
  ['https://models.localhost', '这个地址指向内网'],
  ['https://nas.local', '这个地址指向内网'],
  ['https://[::1]', '这个地址指向内网'],
  ['https://[::ffff:1.2.3.4]', '这个地址指向内网'],
])('without permission, %s gives %s', (baseUrl, result) => {
  if (result.startsWith('https')) expect(modelEndpoint(baseUrl)).toBe(result);
  else expect(() => modelEndpoint(baseUrl)).toThrow(result);
  expect(modelEndpoint(baseUrl, true)).toContain('/v1/chat/completions');
});

test('an address is public or not, however it is written', () => {
  const reachable = ['8.8.8.8', '172.32.0.1', '::ffff:8.8.8.8', '2606:4700:0:0:0:0:0:1111'];
  const closed = [
    ...['0.0.0.0', '10.1.2.3', '100.127.0.1', '169.254.169.254', '172.31.0.1', '198.19.0.1', '240.0.0.1'],
    ...['::', '::1', '0:0:0:0:0:0:7f00:1', '0::ffff:8.8.8.8', '::ffff:127.0.0.1', '::FFFF:10.0.0.1'],
    ...[
      '64:ff9b::a00:1',
      '0064:FF9B::a00:1',
      '2002:a00:1::',
      'fd00::1',
      'FE80::1',
      'fe80::1%eth0',
      'ff02::1',
    ],
    ...['2001:db8::1', 'models.example', '', '1.2.3', '::ffff:1.2.3'],
  ];
  expect(reachable.filter((address) => !publicWebAddress(address))).toEqual([]);
  expect(closed.filter(publicWebAddress)).toEqual([]);
});
