/*
 * Runs the knowledge repository against a real test database, covering seeding, copies of shared
 * entries, imports, captures and batch changes. All tests share one database and one repository,
 * and are kept apart by owner names instead of by cleaning up. Many calls are started together
 * with Promise.all, to show that simultaneous requests of one owner neither double an entry nor
 * lose a change. Counts are measured against the number of seeds that each owner begins with.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import type { KnowledgeCase, KnowledgeTerm } from '../../../shared/knowledge/knowledge-schema.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { sharedKnowledge } from '../migrations/versions-1-43/knowledge/shared-knowledge.ts';
import { caseKnowledgeSeeds } from './case-seeds.ts';
import { knowledgeRepository } from './knowledge-repository.ts';

const database = await testDatabase();
const knowledge = knowledgeRepository(database);

/**
 * Shared by the terms and the case built below; the empty author and url show that neither is
 * required.
 */
const source = { author: '', title: '个人编写', url: '' };
const term = (name: string, detail = '说明'): KnowledgeTerm => ({
  kind: 'term',
  term: name,
  termZh: '自有词条',
  category: '术语',
  short: '说明',
  detail,
  related: [],
  source,
});
/**
 * What a capture records about its draft, apart from the capture id and time, which capture adds
 * itself.
 */
const facts = { customer: 'Anna', conversationId: 'c', runId: 'r', products: [], quoteNumbers: ['Q-1'] };
const leadTime = 'The lead time is 30 days after the deposit.';

/**
 * Looks the entry up through the list, as its id isn't known here. The throw gives a clear message
 * when the seeds no longer hold the name.
 */
const sharedEntry = async (owner: string, name = 'FOB') => {
  const [entry] = await knowledge.list(owner, { query: name, kind: 'term' });
  if (!entry) throw new Error(`No entry ${name}`);
  return entry;
};

/** What everybody begins with. */
const seeds = sharedKnowledge.length + caseKnowledgeSeeds.length;

test('every owner begins with the shared entries and cases of their own, once, also when two requests come first', async () => {
  // Two first requests for anna run side by side, so seeding twice would show as a longer list.
  const lists = await Promise.all([knowledge.list('anna'), knowledge.list('anna'), knowledge.list('ben')]);
  expect(lists.map(({ length }) => length)).toEqual([seeds, seeds, seeds]);
  expect(await knowledge.list('anna')).toEqual(lists[0]);
  const own = lists.map((entries) => entries.filter(({ shared }) => !shared).map(({ id }) => id));
  expect(own[0]).toHaveLength(caseKnowledgeSeeds.length);
  // The first own id of anna must be missing from ben's list: each owner gets separate rows for
  // the case seeds, not common ones.
  expect(own[2]).not.toEqual(expect.arrayContaining(own[0]?.slice(0, 1) ?? []));
});

test('a shared entry is changed, hidden and brought back for one owner alone', async () => {
  const owner = 'cai';
  const fob = await sharedEntry(owner);
  // The random id belongs to no entry and must be passed over without an error. The one valid
  // reference is recorded while the entry is still shared, and has to show up on the later copy as
  // referenceCount 1.
  await knowledge.recordReferences(owner, randomUUID(), [fob.id, randomUUID()]);
  const data = { ...fob.data, detail: '我们的说明' };
  // Both calls name the shared id at once. Whichever comes first makes the copy, and the other
  // must find it through baseId instead of making a second one.
  const [first] = await Promise.all([
    knowledge.update(owner, fob.id, { data, tags: ['海运'] }),
    knowledge.patch(owner, fob.id, { favorite: true }),
  ]);
  const hidden = await knowledge.patch(owner, fob.id, { active: false });
  expect(hidden).toMatchObject({
    id: first.id,
    baseId: fob.id,
    shared: false,
    active: false,
    data,
    review: { tags: ['海运'], referenceCount: 1 },
  });
  // The shared id now leads to the copy, even while that is switched off, whereas search leaves it
  // out.
  expect(await knowledge.get(owner, fob.id)).toEqual(hidden);
  expect((await knowledge.search(owner, 'FOB')).map(({ id }) => id)).not.toContain(first.id);
  // Another owner still gets the shared entry exactly as it was before the changes.
  expect(await knowledge.get('dora', fob.id)).toEqual(fob);

  await expect(knowledge.update(owner, fob.id, { data: { kind: 'sop' } })).rejects.toThrow();
  // Deleting the copy uncovers the shared entry again, with its own data and switched on, and the
  // total is back at the seeds.
  await knowledge.batch(owner, { ids: [first.id], action: 'delete', tags: [] });
  expect(await knowledge.get(owner, fob.id)).toMatchObject({ shared: true, active: true, data: fob.data });
  expect(await knowledge.list(owner)).toHaveLength(seeds);
});

test('an entry that is asked for twice is there once, and for each owner', async () => {
  const request = { data: term('ZQY'), requestId: randomUUID() };
  // The same request goes out twice at once, and both answers must be the same entry.
  const [first, again] = await Promise.all([1, 2].map(() => knowledge.create('finn', request)));
  expect(again).toEqual(first);
  expect(await knowledge.list('finn', { query: 'ZQY' })).toHaveLength(1);
  // An equal request id and input under another owner gives another id. This leaves a ZQY term
  // with gina, who is used again further down.
  expect((await knowledge.create('gina', request)).id).not.toBe(first?.id);
});

test('an import passes over what is known, and takes nothing when one row is private', async () => {
  const owner = 'emil';
  const fob = await sharedEntry(owner);
  // Only data is kept of each row. The last one repeats a shared entry, so it counts as known
  // without having been imported.
  const rows = [{ data: term('ZQX') }, { data: term('ZQX') }, { data: term('zqx', '别的说明') }, fob].map(
    ({ data }) => ({ data }),
  );
  const secret = { data: term('ZQY', '佣金 5%') };
  const preview = await knowledge.previewImport(owner, [...rows, secret, { data: {} }]);
  // Rows 1 to 4 have an input, the duplicates and the conflict included; only the private row and
  // the empty one are not valid.
  expect(preview.valid).toBe(4);
  expect(preview.rows.map(({ row, outcome, error }) => [row, outcome ?? error])).toEqual([
    [1, 'new'],
    [2, 'duplicate'],
    [3, 'conflict'],
    [4, 'duplicate'],
    [5, expect.stringMatching(/^条目\.data\.detail /)],
    [6, expect.stringContaining('字段不符合要求')],
  ]);
  // The private row comes last, so the four good rows before it show that nothing is kept of a
  // refused import.
  await expect(knowledge.importRows(owner, [...rows, secret])).rejects.toMatchObject({
    code: 'KNOWLEDGE_PRIVATE',
  });
  expect(await knowledge.list(owner)).toHaveLength(seeds);
  // Two of four rows are added: the first ZQX, and zqx with its other detail, which is a conflict
  // but not a duplicate. A second run finds both known and adds none.
  expect(await knowledge.importRows(owner, rows)).toHaveLength(2);
  expect(await knowledge.importRows(owner, rows)).toEqual([]);
});

test('a captured sentence waits, counts what says the same, and goes when it is undone', async () => {
  const owner = 'fred';
  const [first, second, third] = [randomUUID(), randomUUID(), randomUUID()];
  // The greeting is dropped from the content, while the source text further down still has it.
  const captured = await knowledge.capture(owner, first, `Hello! ${leadTime}`, facts);
  expect(captured).toMatchObject({ captureId: first, content: leadTime, merged: false });
  // The repeated id decides: the new text is ignored and the first answer comes back.
  expect(await knowledge.capture(owner, first, 'Another text, sent again by mistake.', facts)).toEqual(
    captured,
  );
  // Capital letters alone don't make another sentence, so this is counted on the existing entry.
  const again = await knowledge.capture(owner, second, leadTime.toUpperCase(), facts);
  expect(again).toMatchObject({ entryId: captured?.entryId, merged: true });
  // A question holds nothing worth keeping, so no entry and no capture row come of it.
  expect(await knowledge.capture(owner, third, 'Could you tell me what you need?', facts)).toBeNull();
  const entry = () => knowledge.get(owner, captured?.entryId ?? '');
  expect((await entry()).review).toMatchObject({ status: 'pending', captureCount: 2 });
  expect(await knowledge.search(owner, leadTime)).not.toContainEqual(await entry());
  expect(await knowledge.captureSource(owner, first)).toMatchObject({ originalText: `Hello! ${leadTime}` });

  // Undone twice on purpose: the count must go from 2 to 1 and stay there, with only the second
  // source left.
  await knowledge.undoCapture(owner, first);
  await knowledge.undoCapture(owner, first);
  expect((await entry()).review).toMatchObject({ captureCount: 1, sources: [{ captureId: second }] });
  // The last capture takes the entry with it, since it was still pending.
  await knowledge.undoCapture(owner, second);
  await expect(entry()).rejects.toMatchObject({ code: 'KNOWLEDGE_NOT_FOUND' });
  // The id of an undone capture stays used, so even a good sentence is not captured under it
  // again.
  expect(await knowledge.capture(owner, first, leadTime, facts)).toBeNull();
  await expect(knowledge.captureSource(owner, first)).rejects.toMatchObject({
    code: 'KNOWLEDGE_SOURCE_NOT_FOUND',
  });
});

test('waiting entries are merged into the oldest, tagged and confirmed, all or none', async () => {
  const owner = 'gina';
  const texts = [
    leadTime,
    'Payment is 30% deposit, balance before shipment.',
    'The MOQ of this model is 500 pcs.',
  ];
  const ids: string[] = [];
  // One after the other, not with Promise.all, so that ids[0] is surely the oldest and the one the
  // merge keeps.
  for (const text of texts) {
    ids.push((await knowledge.capture(owner, randomUUID(), text, facts))?.entryId ?? '');
  }
  const batch = (action: 'tags' | 'merge' | 'confirm', of = ids, tags: string[] = []) =>
    knowledge.batch(owner, { ids: of, action, tags });
  // A merge needs more than one entry.
  await expect(batch('merge', ids.slice(1, 2))).rejects.toMatchObject({ code: 'KNOWLEDGE_MERGE_COUNT' });
  // One unknown id among valid ones refuses the whole batch.
  await expect(batch('confirm', [...ids, randomUUID()])).rejects.toMatchObject({
    code: 'KNOWLEDGE_NOT_FOUND',
  });
  await expect(batch('tags', ids, ['佣金 5%'])).rejects.toMatchObject({ code: 'KNOWLEDGE_PRIVATE' });
  await batch('tags', ids, ['付款', '交期']);
  // These 19 are asked for on entries that already carry two tags; the refusal must leave those
  // two as they are.
  const many = Array.from({ length: 19 }, (_, index) => `标签 ${index}`);
  await expect(batch('tags', ids, many)).rejects.toMatchObject({ code: 'KNOWLEDGE_TAG_LIMIT' });

  expect(await batch('merge')).toEqual({ entryId: ids[0] });
  // The lines stand in the order of the captures, and the counts add up to 1 + 1 + 1 = 3. The
  // merged entry still waits, so only the confirmation below lets search find it.
  expect(await knowledge.get(owner, ids[0] ?? '')).toMatchObject({
    data: { reusableLines: texts },
    review: { status: 'pending', captureCount: 3, tags: ['付款', '交期'] },
  });
  await batch('confirm', ids.slice(0, 1));
  expect((await knowledge.search(owner, texts[2] ?? ''))[0]).toMatchObject({ id: ids[0] });
});

// Each sentence passes the private check alone. Joined by a merge, or by a tag such as 利润 beside
// the 30%, they would be refused, so the check has to look at the result and not just at the
// parts.
test('what only together says a figure of the business is not put together', async () => {
  const owner = 'ivan';
  const texts = [
    'The margin depends on the order volume and payment.',
    'The deposit is 30% of the total amount.',
  ];
  const captured = await Promise.all(
    texts.map((text) => knowledge.capture(owner, randomUUID(), text, facts)),
  );
  const ids = captured.map((capture) => capture?.entryId ?? '');
  const merge = knowledge.batch(owner, { ids, action: 'merge', tags: [] });
  await expect(merge).rejects.toMatchObject({ code: 'KNOWLEDGE_PRIVATE' });
  const tag = knowledge.batch(owner, { ids: ids.slice(1), action: 'tags', tags: ['利润'] });
  await expect(tag).rejects.toMatchObject({ code: 'KNOWLEDGE_PRIVATE' });
  // After both refusals the second entry still holds its own line only.
  expect(await knowledge.get(owner, ids[1] ?? '')).toMatchObject({ data: { reusableLines: [texts[1]] } });
});

test('an import, captures and changes at the same moment lose nothing of each other', async () => {
  const owner = 'hugo';
  const practice: KnowledgeCase = {
    kind: 'case',
    scene: '交期',
    customerSay: '要多久？',
    blocker: '没有日期',
    response: '先核实',
    result: '未知',
    reusableLines: [leadTime],
    source,
  };
  // Made before the rest starts, so that all four captures find a line equal to theirs and count
  // on this case.
  const { id } = await knowledge.create(owner, { data: practice });
  // Update also sets favorite, so the outcome is the same whichever of patch and update comes
  // last.
  await Promise.all([
    ...Array.from({ length: 4 }, () => knowledge.capture(owner, randomUUID(), leadTime, facts)),
    knowledge.importRows(owner, [{ data: term('ZQX') }]),
    knowledge.importRows(owner, [{ data: term('ZQX') }]),
    knowledge.patch(owner, id, { favorite: true }),
    knowledge.update(owner, id, { data: { ...practice, scene: '交期多久' }, favorite: true }),
  ]);
  // The two more are the case and a single ZQX: the second import must see what the first one
  // added.
  expect(await knowledge.list(owner)).toHaveLength(seeds + 2);
  expect(await knowledge.get(owner, id)).toMatchObject({
    favorite: true,
    data: { scene: '交期多久' },
    review: { captureCount: 4 },
  });
});
