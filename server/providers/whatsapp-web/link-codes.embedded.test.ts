import { expect, test } from 'vitest';
import { soon, startWhatsApp } from '../../../test/builders/linked-whatsapp.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';

const whatsApp = await startWhatsApp(await testDatabase());
const { server, repository, newAccount, statusOf } = whatsApp;
const phone = `+${server.number}`;

test('a pairing code counts only as long as WhatsApp takes it, and a new one always links', async () => {
  const { whatsAppWeb } = whatsApp.start();
  const { id } = await newAccount();
  server.refusesPairing = true;
  await expect(whatsAppWeb.requestPairingCode(id, phone)).rejects.toMatchObject({
    code: 'PAIRING_CODE_FAILED',
    message: expect.stringContaining('没有接受'),
  });
  server.refusesPairing = false;

  await whatsAppWeb.requestPairingCode(id, phone);
  server.device.typeWrongPairingCode();
  await soon(() => statusOf(id)).toBe('degraded');
  expect(whatsAppWeb.connectionInfo(id)).toMatchObject({ automaticStopped: true });

  const { code } = await whatsAppWeb.requestPairingCode(id, phone);
  await server.device.typePairingCode(code);
  await soon(() => statusOf(id)).toBe('connected');
  await whatsAppWeb.disconnect(id, true);
});

test('a phone that wants a passkey is told the way, and can be linked once it wants none', async () => {
  const { whatsAppWeb } = whatsApp.start();
  const { id } = await newAccount();
  server.wantsPasskey = true;
  const { code } = await whatsAppWeb.requestPairingCode(id, phone);
  await server.device.typePairingCode(code);
  await soon(() => repository.accountOfAnyOwner(id)).toMatchObject({
    status: 'degraded',
    lastError: expect.stringContaining('官方通道'),
  });
  expect(whatsAppWeb.connectionInfo(id)).toMatchObject({ needsPasskey: true });

  server.wantsPasskey = false;
  await whatsAppWeb.connect(id);
  await soon(() => statusOf(id)).toBe('waiting_qr');
  const next = await whatsAppWeb.requestPairingCode(id, phone);
  await server.device.typePairingCode(next.code);
  await soon(() => statusOf(id)).toBe('connected');
});
