import { tmpdir } from 'node:os';
import { pino } from 'pino';
import { expect, test } from 'vitest';
import { DomainError } from '../../../shared/domain-error.ts';
import { sendStateText } from '../../../shared/messages/send-state.ts';
import { compareCodeUnits } from '../../../shared/text.ts';
import { randomPhone } from '../../../test/builders/contacts.ts';
import { buildDocumentCustomer, buildDocumentLine } from '../../../test/builders/documents.ts';
import { startSendQueue, textFor } from '../../../test/builders/send-queue.ts';
import { storedMessages } from '../../../test/builders/stored-chats.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { documentRepository } from '../../db/documents/document-repository.ts';
import { whatsAppMessageId } from '../../db/messages/send-receipts.ts';
import { ProductImageStore } from '../products/product-image-store.ts';
import {
  type DocumentSendingNeeds,
  render,
  sendDocument,
  verifyDocumentNotSent,
} from './document-sending.ts';

const database = await testDatabase();

/** An owner with a customer, and the way of a document through the queue to the channel. */
async function buildSending(at?: NonNullable<Parameters<typeof startSendQueue>[1]>['at']) {
  const customer = await buildDocumentCustomer(database);
  const { owner, conversation } = customer;
  const sending = await startSendQueue(database, {
    documents: documentRepository(database),
    ...(at && { at }),
  });
  const { repository } = sending;
  const calendar = { today: '2026-07-16' };
  const needs: DocumentSendingNeeds = {
    ...customer,
    ...sending,
    productImages: new ProductImageStore(tmpdir()),
    documentToday: () => calendar.today,
    logger: pino({ enabled: false }),
  };
  return {
    ...customer,
    ...sending,
    needs,
    calendar,
    repository,
    send: (id: string) => sendDocument(needs, owner, id),
    messages: () => storedMessages(repository, conversation.id),
    /** The events in the customer's history that tell of quotations. */
    async quotesTold() {
      const { rows } = await database.query<{ id: string }>(
        `SELECT quote_id AS id FROM followup_events WHERE account_id = $1 AND kind = 'quote_sent'`,
        [conversation.accountId],
      );
      return rows.map(({ id }) => id);
    },
  };
}

test('two clicks send one message, which carries the file and says what it is', async () => {
  const { create, send, messages, quotesTold } = await buildSending();
  const { id, number } = await create();
  const answers = await Promise.allSettled([send(id), send(id)]);
  // Either may be the faster one.
  const [first, second] = answers.sort((a, b) => compareCodeUnits(a.status, b.status));
  expect(second).toMatchObject({ status: 'rejected', reason: { code: 'DOCUMENT_SENDING' } });
  const sent = await messages();
  expect(sent).toMatchObject([
    { clientMessageId: id, media: { fileName: `${number}.pdf`, mimeType: 'application/pdf' } },
  ]);
  expect(sent[0]?.body).toMatch(/^A100 Steel bottle .*\.pdf$/s);
  expect(first).toMatchObject({ value: { id, status: 'sent', messageId: sent[0]?.id } });
  expect(await send(id)).toMatchObject({ status: 'sent' });
  expect(await messages()).toHaveLength(1);
  expect(await quotesTold()).toEqual([id]);
});

test('an expired quotation and an unfinished invoice stay here, but can be read', async () => {
  const { owner, create, send, messages, needs, documents } = await buildSending();
  const expired = await create('QUOTATION', { validUntil: '2026-07-15' });
  await expect(send(expired.id)).rejects.toMatchObject({
    code: 'DOCUMENT_EXPIRED',
    message: '此报价已于 2026-07-15 过期，请先续报再出单',
  });
  expect((await render(needs, owner, expired)).subarray(0, 5).toString()).toBe('%PDF-');
  const unfinished = await create('PI', { bankAccount: '' });
  await expect(send(unfinished.id)).rejects.toMatchObject({ code: 'DOCUMENT_INFO_REQUIRED' });
  const withdrawn = await create('PL');
  await documents.void(owner, withdrawn.id);
  await expect(send(withdrawn.id)).rejects.toMatchObject({ code: 'DOCUMENT_VOID' });
  expect(await messages()).toEqual([]);
  expect((await documents.get(owner, expired.id)).status).toBe('draft');
});

test('a quotation that expires while others are sent before it stays here', async () => {
  const line = Promise.withResolvers<void>();
  const { create, send, messages, documents, owner, calendar, conversation, channels, queue } =
    await buildSending(() => line.promise);
  const ahead = channels.sendMessage(textFor(conversation));
  const { id } = await create('QUOTATION', { validUntil: '2026-07-16' });
  const late = expect(send(id)).rejects.toMatchObject({ code: 'DOCUMENT_EXPIRED', httpStatus: 409 });
  await expect.poll(async () => (await queue.status(owner)).queued).toBe(2);
  calendar.today = '2026-07-17';
  line.resolve();
  await ahead;
  await late;
  expect(await messages()).toHaveLength(1);
  expect(await documents.get(owner, id)).toMatchObject({ status: 'failed' });
  expect(await queue.status(owner)).toMatchObject({ queued: 0, failed: [] });
});

test('one for a customer whose old number is somebody else’s now stays a draft', async () => {
  const { owner, create, send, documents, repository, conversation } = await buildSending();
  const { id } = await create();
  const { accountId, contactId, contactPhone: phone } = conversation;
  await repository.updateContactDetails(owner, contactId, { phone: randomPhone(), company: '' });
  await repository.upsertContact({ accountId, phone, source: 'demo', origin: 'manual' });
  await expect(send(id)).rejects.toMatchObject({ code: 'WHATSAPP_ADDRESS_MISSING' });
  expect(await documents.get(owner, id)).toMatchObject({ status: 'draft' });
});

test('one to a number that is not on WhatsApp stays here with the reason, and leaves once it is', async () => {
  let isKnown = false;
  const { owner, create, send, messages, documents, queue } = await buildSending((step) => {
    if (step === 'checked' && !isKnown) throw new DomainError('WHATSAPP_NUMBER_UNKNOWN', 422, '没有注册');
  });
  const { id } = await create();
  for (const _ of ['first', 'again']) {
    await expect(send(id)).rejects.toMatchObject({ code: 'WHATSAPP_NUMBER_UNKNOWN', message: '没有注册' });
    expect(await documents.get(owner, id)).toMatchObject({ status: 'failed', canRetry: true });
  }
  expect(await messages()).toEqual([]);
  expect(await queue.status(owner)).toMatchObject({ queued: 0, failed: [] });
  isKnown = true;
  expect(await send(id)).toMatchObject({ status: 'sent' });
});

test('one that WhatsApp refuses leaves from its own page at the second attempt, and its notice says so', async () => {
  let isRefusing = true;
  const { owner, create, send, messages, queue } = await buildSending((step) => {
    if (isRefusing && step === 'delivered')
      throw new DomainError('SEND_FAILED', 422, sendStateText('failed'));
  });
  const { id } = await create();
  await expect(send(id)).rejects.toMatchObject({ code: 'SEND_FAILED' });
  const reason = '单据发送失败，请在单据中重新发送';
  expect((await queue.status(owner)).failed).toMatchObject([{ canResend: false, reason }]);
  isRefusing = false;
  expect(await send(id)).toMatchObject({ status: 'sent' });
  expect(await messages()).toHaveLength(1);
  expect((await queue.status(owner)).failed).toEqual([]);
});

test('one that may have arrived is not sent again, and a late receipt settles it once', async () => {
  const { owner, create, send, messages, documents, repository, quotesTold, needs } = await buildSending(
    (step) => {
      if (step === 'delivered') throw new Error('The line broke');
    },
  );
  const { id } = await create();
  await expect(send(id)).rejects.toMatchObject({ code: 'DOCUMENT_DELIVERY_UNCERTAIN' });
  const [message] = await messages();
  expect(await documents.get(owner, id)).toMatchObject({ status: 'uncertain', messageId: message?.id });
  await expect(send(id)).rejects.toMatchObject({ message: expect.stringContaining('发送结果尚未核实') });

  await repository.updateMessageStatus(message?.id ?? '', 'delivered');
  const look = () => documents.list(owner);
  const [, late] = await Promise.all([look(), look()]);
  expect(late).toMatchObject([{ id, status: 'sent', messageId: message?.id }]);
  expect(await quotesTold()).toEqual([id]);
  const verified = verifyDocumentNotSent(needs, owner, id, '聊天记录里没有这份文件');
  await expect(verified).rejects.toMatchObject({ code: 'DOCUMENT_VERIFICATION_STATE' });
});

test('one that never left goes out once a person has looked and written down why', async () => {
  const { owner, create, send, messages, documents, repository, needs, conversation } = await buildSending();
  const { id } = await create('PL');
  await repository.updateAccountStatus(conversation.accountId, 'reconnecting');
  await expect(send(id)).rejects.toMatchObject({ code: 'DOCUMENT_DELIVERY_UNCERTAIN' });
  await repository.updateAccountStatus(conversation.accountId, 'connected');
  await expect(send(id)).rejects.toMatchObject({ code: 'DOCUMENT_DELIVERY_UNCERTAIN' });
  await expect(verifyDocumentNotSent(needs, owner, id, '没有找到  ')).rejects.toMatchObject({
    httpStatus: 422,
  });
  const note = '手机上核对过，没有摘要也没有 PDF';
  expect(await verifyDocumentNotSent(needs, owner, id, ` ${note} `)).toMatchObject({
    status: 'failed',
    canRetry: true,
  });
  const { details } = await documents.raw(owner, id);
  expect(details.documentSendVerifications).toMatchObject([
    { note, verifiedBy: owner, attempt: { clientMessageId: id } },
  ]);
  expect(await send(id)).toMatchObject({ status: 'sent', canRetry: false });
  expect(await messages()).toHaveLength(1);
});

test('a doubtful one that WhatsApp Web was to take goes out after that, too', async () => {
  let isBroken = true;
  const { owner, create, send, messages, repository, needs, conversation } = await buildSending((step) => {
    if (isBroken && step === 'delivered') throw new Error('The line broke');
  });
  const { id } = await create('PL');
  await expect(send(id)).rejects.toMatchObject({ code: 'DOCUMENT_DELIVERY_UNCERTAIN' });
  isBroken = false;
  const [message] = await messages();
  const note = '手机上核对过，没有摘要也没有 PDF';
  const verify = () => verifyDocumentNotSent(needs, owner, id, note);
  const named = (providerMessageId: string) =>
    repository.updateMessageStatus(message?.id ?? '', 'unknown', providerMessageId);
  await named('an id that only the channel can have given');
  await expect(verify()).rejects.toMatchObject({ code: 'DOCUMENT_RECEIPT_EXISTS' });
  // This channel's messages have their id before they leave.
  await named(whatsAppMessageId({ accountId: conversation.accountId, clientMessageId: id }));
  expect(await verify()).toMatchObject({ canRetry: true });
  expect(await send(id)).toMatchObject({ status: 'sent' });
  expect(await messages()).toHaveLength(1);
});

test('a file that cannot be drawn leaves nothing in doubt', async () => {
  const { owner, create, send, messages, documents, needs } = await buildSending();
  const { id } = await create('PL', { lines: [buildDocumentLine({ mainImage: 'a'.repeat(64) })] });
  const { productImages } = needs;
  needs.productImages = { read: () => Promise.reject(new Error('The disk is broken')) };
  await expect(send(id)).rejects.toMatchObject({ code: 'DOCUMENT_PDF_FAILED', httpStatus: 503 });
  const failed = await documents.get(owner, id);
  expect(failed).toMatchObject({ status: 'failed', canRetry: true });
  needs.productImages = productImages;
  expect(await send(id)).toMatchObject({ status: 'sent', sendAttempt: failed.sendAttempt });
  expect(await messages()).toHaveLength(1);
});
