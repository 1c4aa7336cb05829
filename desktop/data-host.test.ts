import { randomUUID } from 'node:crypto';
import { cpSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { documentRepository } from '../server/db/documents/document-repository.ts';
import { insertIfAbsent } from '../server/db/engine/conditional-writes.ts';
import type { Database } from '../server/db/engine/database.ts';
import { openDatabase, preparedDatabase } from '../server/db/open-database.ts';
import { EncryptionService } from '../server/security/encryption.ts';
import type { DataOperations } from '../shared/data-safety/data-bridge.ts';
import { dataChannels, dataProgressEvent, serverRestEvent } from '../shared/data-safety/data-bridge.ts';
import { buildAccount, buildMetaApp } from '../test/builders/accounts.ts';
import { newDataRoot, runtimeRecord, startProgram, until } from '../test/builders/api-process.ts';
import { buildContact } from '../test/builders/contacts.ts';
import { buildConversation } from '../test/builders/conversations.ts';
import { buildDataRoot, readFiles, smallestData, writeFiles } from '../test/builders/data-root.ts';
import { buildDocumentCustomer } from '../test/builders/documents.ts';
import { buildMessage } from '../test/builders/messages.ts';
import { buildRequirementRecord } from '../test/builders/requirement-history.ts';
import { ManualClock } from '../test/stand-ins/manual-clock.ts';
import type { Clock } from '../tools/clock.ts';
import { DataSafety } from '../tools/data-safety/data-safety.ts';
import { readEnvFile } from '../tools/files/env-file.ts';
import { applicationRoot } from '../tools/runtime/roots.ts';
import { backUpWhenDue, createDataHost } from './data-host.ts';
import { databaseJob } from './database-job.ts';

/** What the page of the local program is. */
const owner = 'u_admin';

/** A data host whose page and dialogs are this test. */
async function openHost(dataRoot: string) {
  const answers = new Map<string, (sender: { isMainPage: boolean }, input: unknown) => Promise<unknown>>();
  const chosen: { folder: string | null; file: string | null } = { folder: null, file: null };
  const events: unknown[] = [];
  const app = {
    appDataFolder: newDataRoot(),
    scriptProcess: (environment: NodeJS.ProcessEnv) => ({ executable: process.execPath, environment }),
    relaunchAfterExit: vi.fn(),
    quit: vi.fn(),
  };
  const log: string[] = [];
  await createDataHost({
    platform: {
      app: app as never,
      dialogs: {
        showError: async () => {},
        chooseFolder: async () => chosen.folder,
        chooseFile: async () => chosen.file,
      },
      openFolder: () => Promise.reject(new Error('no file manager')),
    },
    window: {
      bridge: {
        answer: (channel, answer) => void answers.set(channel, answer),
        answerNow: () => {},
        emit: (event, payload) => void events.push([event, payload]),
      },
    },
    dataRoot,
    environment: { PATH: process.env.PATH, VORN_DATA_ROOT: dataRoot },
    pause: async () => {},
    resume: async () => {},
    onProgress: () => {},
    log: (line) => log.push(line),
  });
  async function ask(operation: keyof DataOperations, input?: unknown, isMainPage = true) {
    return (await answers.get(dataChannels[operation])?.({ isMainPage }, input)) as Record<string, never>;
  }
  return { ask, chosen, events, log, app, backups: join(app.appDataFolder, 'Ostrel/backup') };
}

/** A data root with its key and a chat of the program's user, whose database is still open. */
async function buildChat(root: string) {
  writeFiles(root, { '.data/whatsapp/media/': '' });
  const embeddedDbPath = join(root, '.data/whatsapp/pgdata');
  const database = await openDatabase({ databaseClient: 'embedded', embeddedDbPath });
  const account = await buildAccount(database, { ownerUserId: owner });
  const contact = await buildContact(database, { accountId: account.id, displayName: 'Carmen' });
  const conversation = await buildConversation(database, contact);
  const message = await buildMessage(database, conversation, { body: 'Price for 200 valves?' });
  const encryption = await EncryptionService.create({}, root);
  return { database, encryption, account, contact, conversation, message };
}

/** The same with a sealed secret, and one record that contradicts its own history. */
async function buildUsedRoot() {
  const root = newDataRoot();
  const { database, encryption, account } = await buildChat(root);
  const requirement = buildRequirementRecord({ owner_user_id: owner, account_id: account.id });
  await insertIfAbsent(database, 'customer_requirements', { ...requirement, created_at: '2026-01-05' });
  await buildMetaApp(database, { ownerUserId: owner, appSecretCipher: encryption.encrypt('app secret') });
  await database.close();
  return root;
}

/** Runs the API server on a data root for as long as the page asks it. */
async function withServer(
  root: string,
  use: (ask: (path: string, body?: object) => Promise<unknown>) => Promise<void>,
): Promise<void> {
  const { program, ended } = await startProgram('server/main.ts', root, { WHATSAPP_STANDALONE: 'true' });
  const { apiPort } = await until(program, () => runtimeRecord(root));
  const token = readFileSync(join(root, '.data/standalone-api.token'), 'utf8');
  const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json' };
  await use(async (path, body) => {
    const response = await fetch(`http://127.0.0.1:${apiPort}/api/v1/${path}`, {
      headers,
      ...(body && { method: 'POST', body: JSON.stringify(body) }),
    });
    return response.json();
  });
  program.kill('SIGTERM');
  expect((await ended).code).toBe(0);
}

test('a backup comes back on an empty computer, where the server starts with the same chats and readable keys', async () => {
  const old = await openHost(await buildUsedRoot());
  const backup = await old.ask('backup');
  expect(backup).toMatchObject({ directory: old.backups, restartRequired: false });
  expect(old.events.slice(-2)).toEqual([
    [dataProgressEvent, { percent: 100, message: '备份完成' }],
    [serverRestEvent, false],
  ]);

  const root = newDataRoot();
  const { ask, chosen, app } = await openHost(root);
  chosen.file = String(backup.path);
  expect(await ask('importFile')).toMatchObject({ name: backup.name, hasData: false });
  expect(await ask('confirm', { kind: 'import' })).toMatchObject({ name: backup.name });
  expect(await ask('restart')).toEqual({ error: '当前无需重启' });
  expect(await ask('restore', { mode: 'overwrite', acknowledged: true })).toMatchObject({ preRestore: null });
  expect(await ask('restart')).toEqual({ ok: true });
  expect([app.relaunchAfterExit.mock.calls.length, app.quit.mock.calls.length]).toEqual([1, 1]);
  expect(readdirSync(root)).toEqual(['.data', '.env']);

  await withServer(root, async (ask) => {
    expect(await ask('conversations')).toMatchObject([
      { contactName: 'Carmen', lastMessage: 'Price for 200 valves?' },
    ]);
  });

  const embeddedDbPath = join(root, '.data/whatsapp/pgdata');
  const database = await openDatabase({ databaseClient: 'embedded', embeddedDbPath });
  const { rows } = await database.query<{ secret: string }>(
    'SELECT app_secret_cipher AS secret FROM meta_app_configs',
  );
  await database.close();
  const { SESSION_MASTER_KEY: sessionMasterKey } = readEnvFile(join(root, '.env'));
  const encryption = await EncryptionService.create({ sessionMasterKey });
  expect(encryption.decrypt(rows[0]?.secret ?? '')).toBe('app secret');
}, 300_000);

test('what was noted of a customer through the page stands in no merge’s way', async () => {
  const root = newDataRoot();
  const { database, contact, conversation, message } = await buildChat(root);
  await database.close();
  await withServer(root, async (ask) => {
    const { accountId, id: conversationId } = conversation;
    const place = { requestId: randomUUID(), accountId, conversationId };
    const proposal = { action: 'propose', field: 'product', value: 'Valve', messageId: message.id };
    expect(
      await ask(`crm/customers/${contact.customerId}/requirements`, {
        ...place,
        expectedVersion: 0,
        ...proposal,
      }),
    ).toMatchObject({ version: 1, candidates: [{ value: 'Valve' }] });
  });
  const { ask } = await openHost(root);
  const { path } = await ask('backup');
  await ask('confirm', { kind: 'restore', path });
  expect(await ask('restore', { mode: 'merge', acknowledged: true })).toMatchObject({
    restartRequired: true,
  });
}, 300_000);

test('an older backup gives out no document number again that a customer holds', async () => {
  const root = newDataRoot();
  const { database, conversation } = await buildChat(root);
  const { create } = await buildDocumentCustomer(database, conversation);
  const quotation = await create();
  const number = (issue_date: string, sequence: number) => ({
    owner_user_id: owner,
    type: 'PI',
    issue_date,
    sequence,
  });
  const table = 'workbench_document_sequences';
  await insertIfAbsent(database, table, number('2026-01-05', 2));
  await database.close();
  const { ask } = await openHost(root);
  const { path } = await ask('backup');

  const embeddedDbPath = join(root, '.data/whatsapp/pgdata');
  const later = await openDatabase({ databaseClient: 'embedded', embeddedDbPath });
  await later.exec(`UPDATE ${table} SET sequence = 5 WHERE type = 'PI'; DELETE FROM messages`);
  const revise = (data: Database) => documentRepository(data).revise(owner, quotation, quotation.payload);
  expect((await revise(later)).number).toBe(`${quotation.number}_R2`);
  await insertIfAbsent(later, table, number('2026-01-06', 1));
  await later.close();
  await ask('confirm', { kind: 'restore', path });
  expect(await ask('restore', { mode: 'overwrite', acknowledged: true })).not.toHaveProperty('error');

  const restored = await openDatabase({ databaseClient: 'embedded', embeddedDbPath });
  const { rows } = await restored.query(`SELECT * FROM ${table} WHERE type = 'PI' ORDER BY issue_date`);
  const { rows: messages } = await restored.query('SELECT body FROM messages');
  const revised = [await revise(restored), await revise(restored)];
  await restored.close();
  expect([rows, messages]).toEqual([
    [number('2026-01-05', 5), number('2026-01-06', 1)],
    [{ body: 'Price for 200 valves?' }],
  ]);
  expect(revised.map((document) => document.number)).toEqual([
    `${quotation.number}_R3`,
    `${quotation.number}_R4`,
  ]);
}, 300_000);

test('an attachment that ran out since its backup has its time anew, also after a merge', async () => {
  const source = newDataRoot();
  const { database, conversation } = await buildChat(source);
  const times = { 'ran out': '2020-03-31T00:00:00.000Z', 'has its time': '2100-01-01T00:00:00.000Z' };
  for (const [body, expiresAt] of Object.entries(times)) {
    const { id } = await buildMessage(database, conversation, { body });
    await database.query(
      `UPDATE messages SET created_at = '2020-01-01T00:00:00Z', media_storage_key = $2, media_expires_at = $3
       WHERE id = $1`,
      [id, randomUUID(), expiresAt],
    );
  }
  await database.close();
  const { path } = await (await openHost(source)).ask('backup');

  const root = newDataRoot();
  await (await buildChat(root)).database.close();
  const { ask, chosen } = await openHost(root);
  chosen.file = String(path);
  await ask('importFile');
  await ask('confirm', { kind: 'import' });
  expect(await ask('restore', { mode: 'merge', acknowledged: true })).not.toHaveProperty('error');
  const embeddedDbPath = join(root, '.data/whatsapp/pgdata');
  const restored = await openDatabase({ databaseClient: 'embedded', embeddedDbPath });
  const { rows } = await restored.query(
    `SELECT body, (media_expires_at - now()) BETWEEN '89 days' AND '90 days' AS "isRenewed",
       media_expires_at = '2100-01-01T00:00:00Z' AS "isKept"
     FROM messages WHERE media_storage_key IS NOT NULL ORDER BY body`,
  );
  await restored.close();
  expect(rows).toEqual([
    { body: 'has its time', isRenewed: false, isKept: true },
    { body: 'ran out', isRenewed: true, isKept: false },
  ]);
}, 300_000);

test('the page gets a text for whatever it may not do, and a cancelled choice changes nothing', async () => {
  const root = buildDataRoot();
  const before = readFiles(root);
  const { ask, chosen, log } = await openHost(root);
  const elsewhere = newDataRoot();
  for (const [operation, input, answer] of [
    ['restore', { mode: 'overwrite', acknowledged: true }, { error: '请先确认要恢复的备份' }],
    ['confirm', { kind: 'import' }, { error: '请先选择数据包' }],
    ['confirm', { kind: 'restore', path: join(root, '.env') }, { error: '该备份不存在，请刷新列表' }],
    ['restart', undefined, { error: '当前无需重启' }],
    ['openDirectory', undefined, { error: '无法打开目录：请确认磁盘已连接且目录存在' }],
    ['chooseDirectory', undefined, { canceled: true }],
    ['exportData', undefined, { canceled: true }],
    ['importFile', undefined, { canceled: true }],
    ['saveSettings', { directory: elsewhere, retention: 101 }, { error: '请填写有效目录与 1–100 份保留数' }],
  ] as const) {
    expect([operation, await ask(operation, input)]).toEqual([operation, answer]);
    expect(await ask(operation, input, false)).toEqual({ error: '拒绝访问' });
  }
  expect(log[0]).toBe('data operation failed action=restore code=DATA_ERROR');
  chosen.folder = elsewhere;
  expect(await ask('chooseDirectory')).toEqual({ directory: elsewhere });
  expect(readFiles(root)).toEqual(before);
  expect(await ask('saveSettings', { directory: elsewhere, retention: 3 })).toMatchObject({ retention: 3 });
});

test('the program has a version that its packages can be restored by', () => {
  const { version } = JSON.parse(readFileSync(join(applicationRoot, 'package.json'), 'utf8'));
  expect(version).toMatch(/^\d+\.\d+\.\d+$/);
});

test('what was confirmed is good for one attempt', async () => {
  const root = buildDataRoot({
    ...smallestData,
    'backup/2026-01-05-0907/backup.json':
      '{"kind":"velmora-whatsapp-backup","version":1,"createdAt":"2026-01-05T01:07:00.000Z","bytes":"9","files":1}',
    'backup/2026-01-05-0907/media/': '',
  });
  const { ask } = await openHost(root);
  const path = join(root, 'backup/2026-01-05-0907');
  const order = { mode: 'overwrite', acknowledged: true };
  expect(await ask('confirm', { kind: 'restore', path })).toMatchObject({
    name: '2026-01-05-0907',
  });
  expect(await ask('restore', { ...order, acknowledged: 'yes' })).toEqual({ error: '请先确认要恢复的备份' });
  expect(await ask('restore', order)).toEqual({ error: '旧备份文件数量或大小不一致，当前数据未修改' });
  expect(await ask('restore', order)).toEqual({ error: '请先确认要恢复的备份' });
});

test.each([
  [
    'ends without an answer',
    { NODE_OPTIONS: '--import=data:text/javascript,process.exit()' },
    '数据库损坏或版本不兼容，当前数据未修改',
  ],
  ['finds no database', {}, '没有找到数据库，当前数据未修改'],
])('a check that %s fails', async (_, settings, message) => {
  const check = databaseJob({ executable: process.execPath, environment: { ...process.env, ...settings } });
  await expect(check('validate', newDataRoot())).rejects.toThrow(message);
});

test('a check may go on for as long as it needs, and is ended once it stands still', async () => {
  const root = newDataRoot();
  cpSync(preparedDatabase, join(root, '.data/whatsapp/pgdata'), { recursive: true });
  const worker = { executable: process.execPath, environment: { ...process.env } };
  const clock = new ManualClock();
  const begin = clock.now();
  /** Each step takes as long as it may, or longer. */
  const eachStepTakes = (minutes: number): Clock => ({
    now: clock.now,
    after(ms, task) {
      const callOff = clock.after(ms, task);
      void clock.pass(minutes * 60_000);
      return callOff;
    },
  });
  expect(await databaseJob(worker, eachStepTakes(2.9))('validate', root)).toEqual({ conversations: 0 });
  expect(clock.now() - begin).toBeGreaterThan(60 * 60_000);
  const stuck = databaseJob(worker, eachStepTakes(3));
  await expect(stuck('validate', root)).rejects.toThrow('数据库校验超时，当前数据未修改');
});

test('a start makes a backup when the last one is a day old, and none for a new user', async () => {
  const [dataRoot, defaultDirectory] = [newDataRoot(), newDataRoot()];
  const dataSafety = new DataSafety({ dataRoot, defaultDirectory });
  const lines: string[] = [];
  const log = (line: string) => lines.push(line);
  async function backupsAfterStart(): Promise<string[]> {
    await backUpWhenDue({ dataSafety, dataRoot, environment: {}, log });
    return (await dataSafety.status()).records.map((record) => record.source);
  }
  function letHoursPass(hours: number): void {
    const createdAt = new Date(Date.now() - hours * 3_600_000).toISOString();
    for (const [name, text] of Object.entries(readFiles(defaultDirectory))) {
      const isManifest = name.endsWith('.json');
      if (isManifest)
        writeFiles(defaultDirectory, { [name]: JSON.stringify({ ...JSON.parse(text), createdAt }) });
    }
  }

  expect(await backupsAfterStart()).toEqual([]);
  writeFiles(dataRoot, smallestData);
  expect(await backupsAfterStart()).toEqual(['启动自动备份']);
  letHoursPass(23);
  expect(await backupsAfterStart()).toHaveLength(1);
  letHoursPass(25);
  expect(await backupsAfterStart()).toHaveLength(2);
  // The computer's clock was wrong. What was made then is the first to go, not what is made from now on.
  letHoursPass(-48);
  await dataSafety.saveSettings({ directory: defaultDirectory, retention: 2 });
  expect(await backupsAfterStart()).toHaveLength(2);
  const { records } = await dataSafety.status();
  expect(Date.parse(records[0]?.createdAt ?? '')).toBeLessThanOrEqual(Date.now());
  await backupsAfterStart();
  expect((await dataSafety.status()).records).toEqual(records);
  expect(lines).toEqual([]);

  letHoursPass(25);
  writeFiles(dataRoot, { '.env': 'DATABASE_CLIENT=mysql' });
  expect(await backupsAfterStart()).toHaveLength(2);
  expect(lines).toEqual(['automatic backup failed code=DATA_ERROR']);
});
