import { fork } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { newDataRoot } from '../../../test/builders/api-process.ts';
import { buildMetaChannel } from '../../../test/builders/meta-channel.ts';
import { startSendQueue } from '../../../test/builders/send-queue.ts';
import { storedChats, storedMessages } from '../../../test/builders/stored-chats.ts';
import { patience } from '../../../test/patience.ts';
import { GraphApi } from '../../../test/stand-ins/graph-api.ts';
import { openDatabase } from '../../db/open-database.ts';

// Only the embedded database dies with its server.
test('after SIGKILL at any step Meta has each message once at most', async () => {
  const graph = new GraphApi();
  const graphPort = await graph.listen();
  onTestFinished(() => graph.close());
  const wordsOf = ({ text }: Record<string, unknown>) => (text as { body: string } | undefined)?.body;
  const arrived = () => graph.messages.map(wordsOf);
  graph.answer = ({ body }) => (wordsOf(body) === 'delivered' ? new Promise(() => {}) : undefined);

  const folder = newDataRoot();
  const queuePath = join(folder, 'send-queue.json');
  const program = join(import.meta.dirname, '../../../test/stand-ins/interrupted-meta-sends.ts');
  const child = fork(program, [folder, String(graphPort), JSON.stringify(graph)], { execArgv: [] });
  const ended = once(child, 'exit');
  const steps: unknown[] = [];
  child.on('message', (step) => steps.push(step));
  try {
    await vi.waitFor(() => {
      expect(steps.toSorted()).toEqual(['accounted', 'answered', 'checked', 'stored']);
      expect(arrived()).toContain('delivered');
      expect(readFileSync(queuePath, 'utf8')).toMatch(/"body": ?"queued"/);
    }, patience);
  } finally {
    child.kill('SIGKILL');
  }
  await ended;
  const before = arrived();
  graph.answer = () => undefined;

  const database = await openDatabase({
    databaseClient: 'embedded',
    embeddedDbPath: join(folder, 'database'),
  });
  const { meta, repository } = buildMetaChannel(database, graphPort);
  const { queue } = await startSendQueue(database, { path: queuePath, provider: meta });
  const [account] = await repository.accountsOfAllOwners();
  await meta.connect(account?.id ?? '');
  await expect.poll(arrived).toContain('queued');
  await queue.close();
  const chats = await storedChats(repository);
  const messages = (await Promise.all(chats.map(({ id }) => storedMessages(repository, id)))).flat();
  await database.close();

  const sent = messages.filter(({ direction }) => direction === 'outbound');
  const outcomes = sent.map(({ body, status }) => [body, [before.includes(body), status]]);
  expect(Object.fromEntries(outcomes)).toEqual({
    // The step at which the process died: whether Meta had the message by then, and what its row says now.
    queued: [false, 'accepted'],
    checked: [false, 'unknown'],
    stored: [false, 'unknown'],
    delivered: [true, 'unknown'],
    answered: [true, 'accepted'],
    accounted: [true, 'accepted'],
  });
  expect(arrived().toSorted()).toEqual(['accounted', 'answered', 'delivered', 'queued']);
});
