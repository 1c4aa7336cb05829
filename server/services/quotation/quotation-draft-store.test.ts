import { randomUUID } from 'node:crypto';
import { renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { buildDataRoot, readFiles } from '../../../test/builders/data-root.ts';
import { draftInput } from '../../../test/builders/quotation-draft.ts';
import { QuotationDraftStore } from './quotation-draft-store.ts';

async function openDrafts(root = buildDataRoot({ 'config/': '' })) {
  const path = join(root, 'config/quotation-drafts.json');
  const open = async () => {
    const drafts = new QuotationDraftStore({ path, now: () => Date.now() });
    await drafts.load();
    return drafts;
  };
  return { root, open, drafts: await open() };
}

test('a repeated creation gives the first draft, and of two windows only one replaces it', async () => {
  const { drafts, open } = await openDrafts();
  const createId = randomUUID();
  const [first, second] = await Promise.all([
    drafts.save('anna', draftInput({ title: 'first' }), { createId }),
    drafts.save('anna', draftInput({ title: 'later' }), { createId }),
  ]);
  expect([first, second]).toEqual(Array(2).fill(expect.objectContaining({ id: createId, title: 'first' })));

  const saves = ['one', 'two'].map((title) =>
    drafts.save('anna', draftInput({ title }), { id: createId, revision: 1 }),
  );
  expect(await Promise.allSettled(saves)).toMatchObject([
    { value: { title: 'one', revision: 2, createdAt: first.createdAt } },
    { reason: { code: 'QUOTATION_DRAFT_CONFLICT' } },
  ]);
  // The window that it is still open in goes on with it.
  await drafts.noteQuotation('anna', createId, 'QT-1');
  const next = await drafts.save('anna', draftInput(), { id: createId, revision: 2 });
  expect(next).toMatchObject({ quotationNumber: 'QT-1', revision: 3 });
  const other = await drafts.save('anna', draftInput({ conversationId: randomUUID() }));
  const restarted = await open();
  expect(restarted.list('anna').map(({ id }) => id)).toEqual([other.id, createId]);
  expect(restarted.list('anna', other.conversationId ?? '')).toEqual([other]);
  expect(() => restarted.get('ben', createId)).toThrow('报价草稿不存在或无权访问');
  await restarted.remove('anna', createId);
  await expect(restarted.remove('anna', createId)).rejects.toMatchObject({ httpStatus: 404 });
});

test('a draft that can’t be written changes nothing, and the next one is tried as ever', async () => {
  const { root, drafts, open } = await openDrafts();
  const { id } = await drafts.save('anna', draftInput());
  const before = readFiles(root);
  renameSync(join(root, 'config'), join(root, 'away'));
  writeFileSync(join(root, 'config'), '');
  const refused = { code: 'QUOTATION_DRAFT_WRITE', httpStatus: 503 };
  await expect(drafts.save('anna', draftInput(), { id, revision: 1 })).rejects.toMatchObject(refused);
  expect(drafts.get('anna', id).revision).toBe(1);
  renameSync(join(root, 'config'), join(root, 'no folder'));
  renameSync(join(root, 'away'), join(root, 'config'));
  expect(readFiles(root)).toMatchObject(before);
  expect(await drafts.save('anna', draftInput(), { id, revision: 1 })).toMatchObject({ revision: 2 });

  writeFileSync(join(root, 'config/quotation-drafts.json'), '{"version":2,"owners":{}}');
  await expect(open()).rejects.toThrow('报价草稿无法读取');
});

test('an owner has 500 drafts, and may go on with each of them', async () => {
  const drafts = new QuotationDraftStore({ path: undefined, now: () => Date.now() });
  const [first] = await Promise.all(Array.from({ length: 500 }, () => drafts.save('anna', draftInput())));
  const id = first?.id ?? '';
  await expect(drafts.save('anna', draftInput())).rejects.toMatchObject({ code: 'QUOTATION_DRAFT_LIMIT' });
  expect(await drafts.save('anna', draftInput(), { createId: id })).toEqual(first);
  expect(await drafts.save('anna', draftInput(), { id, revision: 1 })).toMatchObject({ revision: 2 });
});

test('the oldest draft whose quotation is made gives its place to a new one, unless it was changed since', async () => {
  const drafts = new QuotationDraftStore({ path: undefined, now: () => Date.now() });
  const [changed, older, newer] = await Promise.all(
    Array.from({ length: 500 }, () => drafts.save('anna', draftInput())),
  );
  const ids = [changed, older, newer].map((draft) => draft?.id ?? '');
  for (const id of ids) await drafts.noteQuotation('anna', id, 'QT-1');
  await drafts.save('anna', draftInput(), { id: ids[0] ?? '', revision: 1 });
  const kept = () => ids.filter((id) => drafts.list('anna').some((draft) => draft.id === id));
  await drafts.save('anna', draftInput());
  expect(kept()).toEqual([ids[0], ids[2]]);
  await drafts.save('anna', draftInput());
  expect(kept()).toEqual([ids[0]]);
  await expect(drafts.save('anna', draftInput())).rejects.toMatchObject({ code: 'QUOTATION_DRAFT_LIMIT' });
});

test('drafts go with the conversations of a removed account, and none comes back', async () => {
  const drafts = new QuotationDraftStore({ path: undefined, now: () => Date.now() });
  const conversationId = randomUUID();
  const input = draftInput({ conversationId });
  await drafts.save('anna', input);
  const kept = await drafts.save('anna', draftInput());
  const allow = drafts.beginConversationRemoval([conversationId]);
  await expect(drafts.save('anna', input)).rejects.toMatchObject({ code: 'ACCOUNT_REMOVING' });
  allow();
  await drafts.save('anna', input);
  drafts.beginConversationRemoval([conversationId]);
  await drafts.removeConversations('anna', [conversationId]);
  expect(drafts.list('anna')).toEqual([kept]);
});
