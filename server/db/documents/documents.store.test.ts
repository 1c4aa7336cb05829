import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { salesCreateSchema, salesRevisionSchema } from '../../../shared/crm/customer-sales.ts';
import { defaultDocumentSettings } from '../../../shared/documents/document-defaults.ts';
import { buildContact } from '../../../test/builders/contacts.ts';
import { buildConversation } from '../../../test/builders/conversations.ts';
import {
  buildDocumentCustomer,
  buildDocumentLine,
  buildDocumentPayload,
} from '../../../test/builders/documents.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { interruptedDatabase } from '../../../test/stand-ins/interrupted-database.ts';
import { deleteAccountRecords } from '../accounts/account-removal-rows.ts';
import { customerSales } from '../crm/customer-sales-repository.ts';
import { documentRepository } from './document-repository.ts';

const database = await testDatabase();

test('numbers run without gap or repeat for each owner, type and day, however many come at once', async () => {
  const anna = await buildDocumentCustomer(database);
  const contact = await buildContact(database, { accountId: anna.context.accountId });
  const other = await buildDocumentCustomer(database, await buildConversation(database, contact));
  const made = await Promise.all(
    Array.from({ length: 20 }, (_, index) => (index % 2 ? anna : other).create('PI')),
  );
  const inOrder = made.map(({ number }) => number).sort();
  expect(inOrder).toEqual(made.map((_, index) => `PI-20260701-${String(index + 1).padStart(3, '0')}`));

  // A refused one uses no number.
  const tooLong = Array.from({ length: 100 }, () => buildDocumentLine({ specifications: '长'.repeat(200) }));
  await expect(anna.create('PI', { lines: tooLong })).rejects.toThrow('单据内容过长');
  const ben = await buildDocumentCustomer(database);
  const numbers = [
    await anna.create('PI'),
    await anna.create('QUOTATION'),
    await anna.create('PI', { issueDate: '2026-07-02' }),
    await ben.create('PI'),
  ].map(({ number }) => number);
  expect(numbers).toEqual(['PI-20260701-021', 'Q-20260701-001', 'PI-20260702-001', 'PI-20260701-001']);
  await expect(ben.documents.get(ben.owner, made[0]?.id ?? '')).rejects.toMatchObject({ httpStatus: 404 });
  await expect(ben.create('PI', {}, anna.context)).rejects.toMatchObject({ code: 'ACCOUNT_NOT_FOUND' });
});

test('a quotation for the same goods becomes the next revision of the newest one that is left', async () => {
  const { owner, documents, create } = await buildDocumentCustomer(database);
  const goods = (...models: string[]) => ({ lines: models.map((model) => buildDocumentLine({ model })) });
  const first = await create('QUOTATION', goods('A', 'B'));
  const second = await create('QUOTATION', goods('B', 'A', 'B'));
  const others = await create('QUOTATION', goods('A'));
  expect(second).toMatchObject({ revision: 2, rootId: first.id, parentId: first.id, quoteId: second.id });
  expect(second.number).toBe('Q-20260701-002');
  expect(others).toMatchObject({ revision: 1, rootId: others.id, parentId: null });

  const third = await documents.revise(owner, first, buildDocumentPayload(goods('A', 'B')));
  const fourth = await documents.revise(owner, third, third.payload);
  expect([third.number, fourth.number]).toEqual(['Q-20260701-001_R3', 'Q-20260701-001_R4']);
  await documents.setDeleted(owner, fourth.id, true);
  expect(await create('QUOTATION', goods('B', 'A'))).toMatchObject({ revision: 5, parentId: third.id });

  await documents.void(owner, third.id);
  await expect(documents.revise(owner, third, third.payload)).rejects.toMatchObject({
    code: 'DOCUMENT_VOID',
  });
  const family = await documents.list(owner, { rootId: first.id });
  expect(family.map(({ revision }) => revision)).toEqual([5, 3, 2, 1]);
});

test('a revision that is saved while its account is being removed is refused, and leaves nothing', async () => {
  const { owner, context, create } = await buildDocumentCustomer(database);
  const { accountId } = context;
  const first = await create();
  const removal = () =>
    database.transaction((transaction) => deleteAccountRecords(transaction, owner, accountId));
  const documents = documentRepository(interruptedDatabase(database, () => true, removal));
  await expect(documents.revise(owner, first, first.payload)).rejects.toMatchObject({
    code: 'ACCOUNT_NOT_FOUND',
  });
  const { rows } = await database.query('SELECT id FROM workbench_documents WHERE account_id = $1', [
    accountId,
  ]);
  expect(rows).toEqual([]);
});

test('a deleted document is out of the way, and comes back as it was', async () => {
  const { owner, documents, create } = await buildDocumentCustomer(database);
  const [kept, { id }] = [await create('PI', { issueDate: '2026-06-30' }), await create('PI')];
  const { deletedAt } = await documents.setDeleted(owner, id, true);
  expect((await documents.setDeleted(owner, id, true)).deletedAt).toBe(deletedAt);
  await expect(documents.get(owner, id)).rejects.toMatchObject({ httpStatus: 410 });
  await expect(documents.void(owner, id)).rejects.toMatchObject({ httpStatus: 410 });
  expect(await documents.list(owner)).toEqual([kept]);
  expect(await documents.list(owner, { deleted: true })).toMatchObject([{ id }]);
  expect(await documents.setDeleted(owner, id, false)).toMatchObject({ status: 'draft', deletedAt: null });
  const day = { from: '2026-07-01', to: '2026-07-01' };
  expect(await documents.list(owner, day)).toMatchObject([{ id }]);
});

test('a list tells of documents what they say, and which quotations are due', async () => {
  const { owner, documents, create } = await buildDocumentCustomer(database);
  const offer = (model: string, validUntil: string) =>
    create('QUOTATION', { validUntil, lines: [buildDocumentLine({ model, incoterm: 'CIF' })] });
  const renewed = await offer('A', '2026-07-10');
  await documents.revise(owner, renewed, { ...renewed.payload, validUntil: '2026-08-10' });
  const expired = await offer('B', '2026-07-14');
  await offer('C', '2026-07-19');
  await documents.void(owner, (await offer('D', '2026-07-18')).id);
  await documents.setDeleted(owner, (await offer('E', '2026-07-18')).id, true);
  const { id, number } = await offer('F', '2026-07-18');

  const whole = [...(await documents.list(owner)), ...(await documents.list(owner, { deleted: true }))];
  const listed = [...(await documents.listed(owner)), ...(await documents.listed(owner, { deleted: true }))];
  expect(listed).toHaveLength(7);
  expect(whole).toMatchObject(listed);

  const due = await documents.dueQuotations(owner, '2026-07-15');
  expect(due).toMatchObject({ count: 2, first: { id, number, validUntil: '2026-07-18' } });
  await documents.void(owner, expired.id);
  const { count, key } = await documents.dueQuotations(owner, '2026-07-15');
  expect([count, key === due.key]).toEqual([1, false]);
});

test('of quotations that were lost or replaced nobody has to think when they expire', async () => {
  const { owner, context, documents, create } = await buildDocumentCustomer(database);
  const offer = (model: string) =>
    create('QUOTATION', { validUntil: '2026-07-14', lines: [buildDocumentLine({ model })] });
  const [open, lost, replaced] = [await offer('A'), await offer('B'), await offer('C')];
  await database.query(`UPDATE workbench_documents SET status = 'sent' WHERE owner_user_id = $1`, [owner]);
  const { id: last } = await documents.revise(owner, replaced, {
    ...replaced.payload,
    validUntil: '2026-08-10',
  });
  const { rows } = await database.query<{ id: string }>(
    'SELECT customer_id AS id FROM contacts WHERE id = $1',
    [context.contactId],
  );
  const customerId = rows[0]?.id ?? '';
  const value = { outcome: 'lost', occurredAt: '2026-07-10T08:00:00.000Z' } as const;
  const { id } = await customerSales.createSalesRecord(
    database,
    owner,
    customerId,
    salesCreateSchema.parse({
      requestId: randomUUID(),
      accountId: context.accountId,
      conversationId: context.conversationId,
      quoteId: lost.id,
      kind: 'outcome',
      ...value,
    }),
  );
  expect(await documents.standingQuotations(owner)).toEqual(new Set([open.id, last]));
  expect(await documents.dueQuotations(owner, '2026-07-15')).toMatchObject({
    count: 1,
    first: { id: open.id },
  });

  for (const [expectedVersion, action, count] of [
    [1, 'correct', 1],
    [2, 'retract', 2],
  ] as const) {
    const change = { requestId: randomUUID(), expectedVersion, action, reason: 'A slip' };
    const corrected = action === 'correct' && { value: { ...value, outcome: 'won' } };
    const revision = salesRevisionSchema.parse({ ...change, ...corrected });
    await customerSales.reviseSalesRecord(database, owner, customerId, id, revision);
    expect(await documents.dueQuotations(owner, '2026-07-15')).toMatchObject({ count });
  }
  await database.query('DELETE FROM conversations WHERE id = $1', [context.conversationId]);
  expect(await documents.dueQuotations(owner, '2026-07-15')).toMatchObject({ count: 0 });
});

test('a repeated conversion makes no second document, and a copy inherits nothing of a send', async () => {
  const { owner, documents, create } = await buildDocumentCustomer(database);
  const parent = await create();
  const request = { key: randomUUID(), hash: 'a' };
  const details = { pricingDecisions: [1], documentSendVerifiedNotSent: true } as const;
  const convert = (conversionRequest = request) =>
    create('PI', {}, { parentId: parent.id, quoteId: parent.quoteId, conversionRequest }, details);
  const [made, repeated] = await Promise.all([convert(), convert()]);
  expect(repeated).toEqual(made);
  expect(await documents.findConversion(owner, parent.id, 'PI', request)).toEqual(made);
  expect((await documents.raw(owner, made.id)).details).toEqual({
    pricingDecisions: [1],
    conversionRequest: request,
    createdBy: owner,
  });
  await expect(convert({ ...request, hash: 'b' })).rejects.toMatchObject({
    code: 'CONVERSION_REQUEST_CONFLICT',
  });
  await documents.setDeleted(owner, made.id, true);
  const found = documents.findConversion(owner, parent.id, 'PI', request);
  await expect(found).rejects.toMatchObject({ httpStatus: 410 });
});

test('of two windows that change one default, the second is told', async () => {
  const { owner, documents } = await buildDocumentCustomer(database);
  const patch = (validityDays: number) =>
    documents.patchSettings(owner, { validityDays }, { validityDays: 15 });
  const outcomes = await Promise.allSettled([patch(20), patch(30)]);
  expect(outcomes.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected']);
  const saved = await documents.settings(owner);
  expect(saved).toEqual({ ...defaultDocumentSettings(), validityDays: saved.validityDays });
  await documents.patchSettings(owner, { leadTime: '30 days' }, { leadTime: '' });
  expect(await documents.settings(owner)).toEqual({ ...saved, leadTime: '30 days' });
  await expect(documents.patchSettings(owner, { leadTime: '30 days' }, {})).rejects.toThrow(
    '设置已在另一处修改',
  );
});
