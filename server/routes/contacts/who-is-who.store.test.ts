import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { mergeDatabases } from '../../../desktop/data-worker/merge-databases.ts';
import { personKey, phoneForms } from '../../../shared/contacts/chat-address.ts';
import { readOnlyNote } from '../../../shared/conversations/read-only-chat.ts';
import type { Contact, Conversation } from '../../../shared/types.ts';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { readTables, writeTables } from '../../../test/builders/copied-tables.ts';
import { serveRoutes } from '../../../test/builders/route-server.ts';
import { serverRoutes } from '../../../test/builders/server-routes.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { customerReads } from '../../db/crm/customer-repository.ts';

// Numbers are corrected, swapped and given to new people at random, and a notebook tells who is who.

const database = await testDatabase();
const core = await serverRoutes(database);
const { repository, demo } = core;
/** Only the embedded engine has backups that can be merged. */
const backup = database.kind === 'embedded' ? await testDatabase() : undefined;

/** So few that they change hands all the time. The first two are dialled with one digit more than the phone knows. */
const numbers = ['+551187654320', '+525512345670', '+4915100000001', '+4915100000002', '+4915100000003'];

interface Person {
  /** The contact's. */
  id: string;
  accountId: string;
  number: string;
  notes: string[];
}

interface Chat {
  person: Person;
  /** Empty once it is somebody else's. */
  number: string;
  isRemoved: boolean;
}

class Notebook {
  readonly people: Person[] = [];
  readonly chats: Chat[] = [];
  /** The numbers in the CRM list. */
  readonly listed = new Set<string>();

  whoHas(accountId: string, number: string): Person | undefined {
    return this.people.find((person) => person.accountId === accountId && person.number === number);
  }

  chatAt(accountId: string, number: string): Chat | undefined {
    return this.chats.find((chat) => chat.person.accountId === accountId && chat.number === number);
  }

  /** A number that nobody has any more is still that of the person who wrote from it. */
  whoWrites(accountId: string, number: string): Person | undefined {
    return this.whoHas(accountId, number) ?? this.chatAt(accountId, number)?.person;
  }

  add(id: string, accountId: string, number: string): Person {
    const person = { id, accountId, number, notes: [] };
    this.people.push(person);
    this.#closeOthers(person);
    return person;
  }

  correct(person: Person, number: string): void {
    const old = person.number;
    person.number = number;
    this.#closeOthers(person);
    const isStillUsed = this.people.some((other) => other.number === old);
    if (!isStillUsed && this.listed.delete(old)) this.listed.add(number);
  }

  #closeOthers(person: Person): void {
    const chat = this.chatAt(person.accountId, person.number);
    if (chat && chat.person !== person) chat.number = '';
  }

  talk(person: Person, number = person.number): void {
    const chat = this.chatAt(person.accountId, number);
    if (chat) chat.isRemoved = false;
    else this.chats.push({ person, number, isRemoved: false });
  }
}

/** From 0 to 1, the same for the same seed. */
function randomNumbers(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state * 48_271) % 2_147_483_647;
    return state / 2_147_483_647;
  };
}

test.each([1, 2])('everybody keeps their chats and notes, whoever gets which number (%i)', async (seed) => {
  const random = randomNumbers(seed);
  const pick = <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)] as Item;
  const owner = randomUUID();
  const accounts = [await connectedAccount(owner), await connectedAccount(owner)];
  const book = new Notebook();
  /** What has happened, for whoever has to find out why it went wrong. */
  const story: string[] = [];
  const { ask: answer } = await serveRoutes(core.routes, owner);
  const ask = async (method: string, path: string, body?: unknown) => {
    const result = await answer(method, path, body);
    expect(result.status, [...story, path, JSON.stringify(result.body)].join('\n')).toBeLessThan(300);
    return result.body;
  };
  const readContacts = (): Promise<Contact[]> => ask('GET', '/contacts');
  const dialled = (number: string) => pick(phoneForms(number));

  /** The number belongs to the person if one is known, else to somebody new, who is this contact. */
  const meet = (known: Person | undefined, id: string, accountId: string, number: string) => {
    if (known) expect(id, story.join('\n')).toBe(known.id);
    book.talk(known ?? book.add(id, accountId, number), number);
  };
  const correct = async (person: Person, number: string) => {
    story.push(`${person.id}: ${person.number} is corrected to ${number}`);
    const holder = book.whoHas(person.accountId, number) ?? person;
    const details = { phone: dialled(number), company: '' };
    const { status } = await answer('PATCH', `/contacts/${person.id}/details`, details);
    expect(status, story.join('\n')).toBe(holder === person ? 200 : 409);
    if (holder === person) book.correct(person, number);
  };
  const write = async (place: typeof database, { id, accountId }: Person) => {
    const note = `note ${story.length}`;
    story.push(`${id}: ${note}${place === backup ? ' in the backup' : ''}`);
    const customerId = (await readContacts()).find((contact) => contact.id === id)?.customerId ?? '';
    const call = { customerId, accountId, conversationId: null, kind: 'call', result: note } as const;
    await customerReads.addManualFollowup(place, owner, { ...call, occurredAt: new Date().toISOString() });
    return note;
  };

  /** What may happen on an account, with a number there. */
  const events: ((accountId: string, number: string) => Promise<void>)[] = [
    async function customerWrites(accountId, phone) {
      const { conversationId } = await demo.simulateInbound({
        accountId,
        displayName: 'A',
        phone,
        body: '?',
      });
      const chat = await repository.conversationOfAnyOwner(conversationId);
      meet(book.whoWrites(accountId, phone), chat?.contactId ?? '', accountId, phone);
    },
    async function phoneTellsOfChat(accountId, phone) {
      const address = `${phone.slice(1)}@s.whatsapp.net`;
      const { id } = await repository.upsertContact({
        accountId,
        providerContactId: address,
        phone,
        source: 'demo',
      });
      await repository.upsertConversation({ accountId, contactId: id, providerConversationId: address });
      meet(book.whoWrites(accountId, phone), id, accountId, phone);
    },
    async function newContact(accountId, number) {
      const input = { accountId, displayName: 'B', phone: dialled(number) };
      const { contact } = await ask('POST', '/contacts', input);
      meet(book.whoHas(accountId, number), contact.id, accountId, number);
    },
    async function newCustomer(accountId, number) {
      await ask('POST', '/crm/customers', { accountId, name: 'C', phone: dialled(number) });
      if (book.whoHas(accountId, number)) return;
      const known = new Set(book.people.map(({ id }) => id));
      const added = (await readContacts()).find(({ id }) => !known.has(id));
      book.add(added?.id ?? '', accountId, number);
    },
    async function chatIsDeleted(accountId, number) {
      const chat = book.chatAt(accountId, number);
      if (!chat || chat.isRemoved) return;
      const chats: Conversation[] = await ask('GET', `/conversations?view=all&accountId=${accountId}`);
      const id = chats.find((one) => !readOnlyNote(one) && personKey(one.contactPhone) === number)?.id;
      await ask('PATCH', `/conversations/${id}/list`, { action: 'hide' });
      await ask('DELETE', `/conversations/${id}`);
      chat.isRemoved = true;
    },
    async function numberIsCorrected(_, number) {
      if (book.people.length > 0) await correct(pick(book.people), number);
    },
    async function numbersAreSwapped(accountId, number) {
      const [one, other] = book.people.filter((person) => person.accountId === accountId);
      if (!one || !other || book.whoHas(accountId, number)) return;
      const first = one.number;
      await correct(one, number);
      await correct(other, first);
    },
    async function chatIsOpened(accountId, number) {
      const person = book.whoHas(accountId, number);
      if (!person) return;
      await ask('POST', `/contacts/${person.id}/conversation`);
      book.talk(person);
    },
    async function contactIsListed(accountId, number) {
      const person = book.whoHas(accountId, number);
      if (!person) return;
      await ask('POST', `/contacts/${person.id}/crm-create`);
      book.listed.add(number);
    },
    async function noteIsWritten(accountId, number) {
      const person = book.whoHas(accountId, number);
      person?.notes.push(await write(database, person));
    },
  ];

  /** Its chats, and what was written on each person after an earlier backup had come back. */
  const makeBackup = async (place: typeof database) => {
    await writeTables(place, await readTables(database));
    const chats = book.chats.filter(({ isRemoved }) => !isRemoved);
    const notes: [Person, string][] = [];
    for (const person of book.people) notes.push([person, await write(place, person)]);
    return { place, chats, notes };
  };
  let last: Awaited<ReturnType<typeof makeBackup>> | undefined;

  for (let step = 1; step <= 80; step++) {
    if (step % 16 === 0 && backup) {
      if (last) {
        story.push('the backup is merged');
        await mergeDatabases(last.place, database);
        for (const chat of last.chats) chat.isRemoved = false;
        for (const [person, note] of last.notes) person.notes.push(note);
      }
      last = await makeBackup(backup);
    }
    const [happens, accountId, number] = [pick(events), pick(accounts), pick(numbers)];
    story.push(`${happens.name} ${accountId} ${number}`);
    await happens(accountId, number);
    if (step % 4 > 0) continue;

    const files = (await readContacts()).map(async ({ id, phone, customerId, crmContactId }) => {
      const noted: { result: string | null }[] = await ask('GET', `/crm/customers/${customerId}/events`);
      return [id, personKey(phone), crmContactId !== null, ...noted.flatMap(({ result }) => result ?? [])];
    });
    const chats: Conversation[] = await ask('GET', '/conversations?view=all');
    const shown = [
      ...(await Promise.all(files)),
      ...chats.map((chat) => [chat.contactId, readOnlyNote(chat) ? '' : personKey(chat.contactPhone)]),
    ];
    const expected = [
      ...book.people.map(({ id, number: own }) => {
        // On the other account, the same number is the same customer.
        const notes = book.people.flatMap((person) => (person.number === own ? person.notes : []));
        return [id, own, book.listed.has(own), ...notes];
      }),
      ...book.chats.flatMap((chat) => (chat.isRemoved ? [] : [[chat.person.id, chat.number]])),
    ];
    const inOrder = (rows: unknown[][]) => rows.map((row) => row.map(String).sort().join(' ')).sort();
    expect(inOrder(shown), story.join('\n')).toEqual(inOrder(expected));
  }
});

async function connectedAccount(ownerUserId: string): Promise<string> {
  const { id } = await buildAccount(database, { ownerUserId, provider: 'demo' });
  await core.channels.connect(id);
  return id;
}
