import { expect, test } from 'vitest';
import type { DocumentParty } from '../../../shared/documents/document-payload.ts';
import type { QuotationTerms } from '../../../shared/quotation/quotation-draft.ts';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { buildContact, randomPhone } from '../../../test/builders/contacts.ts';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { buildDocumentCustomer } from '../../../test/builders/documents.ts';
import { openQuotation } from '../../../test/builders/quotation.ts';
import { draftInput } from '../../../test/builders/quotation-draft.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { customerRedactor } from '../ai-models/identity-redactor.ts';

const database = await testDatabase();

/** A customer whom the salesperson's phone and alias call names that they must not read. */
async function openSecretive() {
  const world = await openQuotation(database);
  const { ask, addProduct, confirmedLine, conversation, repository, owner } = world;
  const names = { displayName: '巴西 Ana 砍价狠', profileName: '' };
  const contact = await buildContact(database, { accountId: conversation.accountId, ...names });
  await repository.updateContactAlias(owner, contact.id, '老赖');
  const chat = await buildConversation(database, contact);
  const line = await confirmedLine(await addProduct('P-1'));
  const documents = '/workbench/documents';
  return {
    ...world,
    contact,
    chat,
    /** What the workbench says, and what the next quotation then names. */
    async nextBuyer(buyer?: DocumentParty): Promise<string> {
      const { body: told } = await ask('GET', `${documents}/buyer?conversationId=${chat.id}`);
      const designated = { buyer, buyerMode: 'designated', buyerSourceConversationId: chat.id };
      const { body } = await world.create([line], {
        conversationId: chat.id,
        documentTerms: buyer ? designated : {},
      });
      if (!buyer) expect(body.payload.buyer).toEqual(told);
      return body.payload.buyer.name;
    },
    async newest() {
      const { body } = await ask('GET', `${documents}?contactId=${contact.id}`);
      return body[0];
    },
    derive: async (id: string, step: string, body: object = {}) =>
      (await ask('POST', `${documents}/${id}/${step}`, body)).body.payload.buyer.name,
  };
}

test('the buyer is whom a document was corrected to, else the company, else the customer’s own name', async () => {
  const { ask, contact, nextBuyer, newest, derive, repository, owner } = await openSecretive();
  expect(await nextBuyer()).toBe('');
  const { phone, accountId, source } = contact;
  await repository.upsertContact({ accountId, phone, source, profileName: 'Ana Souza' });
  expect(await nextBuyer()).toBe('Ana Souza');
  await repository.updateContactDetails(owner, contact.id, { phone, company: 'Souza Ltda' });
  expect(await nextBuyer()).toBe('Souza Ltda');

  const { id, payload } = await newest();
  const buyer = { name: 'Souza Importadora S.A.', address: 'Rua 1, Santos', contact: phone };
  expect(await derive(id, 'revise', { payload: { ...payload, buyer } })).toBe(buyer.name);
  // Whoever pays for one order is not the customer.
  expect(await nextBuyer({ ...buyer, name: 'Zeta Trading' })).toBe('Zeta Trading');
  const { body: reopened } = await ask('GET', `/workbench/documents/${(await newest()).id}/quotation-input`);
  expect(reopened.input.documentTerms).toMatchObject({
    buyer: { name: 'Zeta Trading' },
    buyerMode: 'designated',
  });

  const corrected = '+5511987654321';
  await repository.updateContactDetails(owner, contact.id, { phone: corrected, company: 'Souza Ltda' });
  expect(await nextBuyer()).toBe(buyer.name);
  expect((await newest()).payload.buyer.address).toBe(buyer.address);
});

test.each([
  ['a newcomer', '/contacts', 'displayName'],
  ['a newcomer', '/crm/customers', 'name'],
  ['somebody who has written', '/contacts', 'displayName'],
])('%s whom the user adds by %s is the buyer under the name that was typed', async (who, path, field) => {
  const { ask, owner, repository } = await openSecretive();
  const { id: accountId } = await buildAccount(database, { ownerUserId: owner, provider: 'demo' });
  const phone = randomPhone();
  const report = { accountId, phone, source: 'whatsapp_web' } as const;
  const write = (profileName: string) =>
    repository.upsertContact({ ...report, origin: 'inbound_message', profileName });
  if (who !== 'a newcomer') await write('ana');
  await ask('POST', path, { accountId, phone, [field]: 'Souza Ltda' });
  await repository.upsertContact({ ...report, displayName: '巴西 Ana 砍价狠' });
  const contact = await write('aninha');
  const chat = await buildConversation(database, contact);
  const { body } = await ask('GET', `/workbench/documents/buyer?conversationId=${chat.id}`);
  expect(body.name).toBe('Souza Ltda');
  // Models may address them by their own name, and learn neither from what is said.
  expect(contact.profileName).toBe('aninha');
  const redact = await customerRedactor(repository, chat, owner, 'whole');
  expect(redact('aninha, Souza Ltda')).toBe('客户, 客户');
});

test('whoever was missing is looked for again before the document leaves, unless that was meant so', async () => {
  const { ask, contact, nextBuyer, newest, derive, repository } = await openSecretive();
  expect(await nextBuyer()).toBe('');
  const { id, payload } = await newest();
  const outdated = async () =>
    (await ask('GET', `/workbench/documents/${(await newest()).id}/outdated`)).body;
  expect(await outdated()).toMatchObject({ buyer: { name: '' } });
  const { phone, accountId, source } = contact;
  await repository.upsertContact({ accountId, phone, source, profileName: 'Ana Souza' });
  expect(await outdated()).toMatchObject({ buyer: { name: 'Ana Souza' } });
  expect(await derive(id, 'revise', { payload })).toBe('Ana Souza');
  const nobody = { payload: { ...payload, buyer: { name: '', address: '', contact: '' } } };
  expect(await derive((await newest()).id, 'revise', nobody)).toBe('');
  expect(await outdated()).toMatchObject({ buyer: null });
});

test('a draft of an earlier program lets go of the name that only its owner may read', async () => {
  const { ask, chat } = await openSecretive();
  const termsOf = async (terms: QuotationTerms) => {
    const documentTerms = { ...terms, payment: 'Cash' };
    const draft = draftInput({ conversationId: chat.id, documentTerms });
    const { body } = await ask('POST', '/workbench/quotation-drafts', draft);
    return (await ask('GET', `/workbench/quotation-drafts/${body.id}`)).body.documentTerms;
  };
  const buyer = { name: '老赖', address: '', contact: '' };
  expect(await termsOf({ buyer })).toEqual({ payment: 'Cash' });
  const typed = { buyer, buyerMode: 'contact' } as const;
  expect(await termsOf(typed)).toEqual({ ...typed, payment: 'Cash' });
});

test.each([
  ['巴西 Ana 砍价狠', '老赖'],
  ['老赖', '老赖'],
  ['老赖', '付款慢'],
])(
  'a document that was made out to "%s", who is called "%s" by now, hands that on to none',
  async (name, alias) => {
    const { ask, chat, contact, derive, owner, repository } = await openSecretive();
    await repository.updateContactAlias(owner, contact.id, alias);
    const buyer = { name, address: '', contact: '' };
    const { create } = await buildDocumentCustomer(database, chat);
    const { id, payload } = await create('QUOTATION', { buyer, validUntil: '2999-01-01' });
    const { body: outdated } = await ask('GET', `/workbench/documents/${id}/outdated`);
    expect(outdated.buyer).toMatchObject({ name: '' });
    const known = await ask('GET', `/workbench/documents/buyer?conversationId=${chat.id}`);
    expect(known.body.name).toBe('');
    expect(await derive(id, 'convert-preview', { type: 'PI' })).toBe('');
    expect(await derive(id, 'convert', { type: 'PI' })).toBe('');
    expect(await derive(id, 'revise', { payload })).toBe('');
    expect(await derive(id, 'renew')).toBe('');
    expect(await derive(id, 'copy')).toBe('');
    // A name that somebody types is theirs to give away.
    expect(await derive(id, 'revise', { payload: { ...payload, buyer: { ...buyer, name: 'Ana' } } })).toBe(
      'Ana',
    );
    const { body } = await ask('GET', `/workbench/documents/buyer?conversationId=${chat.id}`);
    expect(body.name).toBe('Ana');
  },
);
