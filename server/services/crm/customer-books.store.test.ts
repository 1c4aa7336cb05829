import { expect, test, vi } from 'vitest';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { buildContact } from '../../../test/builders/contacts.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { patience } from '../../../test/patience.ts';
import type { Database } from '../../db/engine/database.ts';
import { CrmWorkflowStore } from './crm-workflow-store.ts';
import { CustomerBooks } from './customer-books.ts';

const database = await testDatabase();

// The embedded database has no other writers.
test.skipIf(database.kind === 'embedded')(
  'shows what another server wrote, and keeps nobody waiting for it',
  async () => {
    let time = Date.now();
    const here: Database = {
      kind: database.kind,
      query: (text, params) => database.query(text, params),
      exec: (text) => database.exec(text),
      transaction: (callback) => database.transaction(callback),
      onCommit: () => () => {},
      close: () => database.close(),
    };
    const workflow = new CrmWorkflowStore({ path: undefined });
    const books = new CustomerBooks({ database: here, workflow, now: () => time });
    const account = await buildAccount(database);
    const scope = { owner: account.ownerUserId ?? '', accountId: null };
    const count = async () => (await books.open(scope)).customers.length;

    await buildContact(database, { accountId: account.id });
    expect(await count()).toBe(1);
    await buildContact(database, { accountId: account.id });
    time += 61_000;
    expect(await count()).toBe(1);
    await vi.waitFor(async () => expect(await count()).toBe(2), patience);

    await buildContact(database, { accountId: account.id });
    time += 600_000;
    expect(await count()).toBe(3);
  },
);

// On a database server others may have written meanwhile.
test.runIf(database.kind === 'embedded')(
  'reads nobody anew after a pause in which nothing was written',
  async () => {
    let time = Date.now();
    const asked = vi.spyOn(database, 'query');
    const workflow = new CrmWorkflowStore({ path: undefined });
    const books = new CustomerBooks({ database, workflow, now: () => time });
    const { id: accountId, ownerUserId } = await buildAccount(database);
    await buildContact(database, { accountId });
    const statementsOf = async (scope: { accountId: string | null }) => {
      asked.mockClear();
      expect((await books.open({ owner: ownerUserId ?? '', ...scope })).customers).toHaveLength(1);
      return asked.mock.calls.length;
    };
    const [all, one] = [{ accountId: null }, { accountId }];
    await statementsOf(all);
    await statementsOf(one);
    const usual = await statementsOf(one);
    time += 20 * 60_000;
    expect(await statementsOf(one)).toBe(usual);
    expect(await statementsOf(all)).toBe(usual);
  },
);
