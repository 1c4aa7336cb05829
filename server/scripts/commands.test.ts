import { execFile } from 'node:child_process';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { afterAll, expect, test } from 'vitest';
import { acquireInstanceLock } from '../../tools/runtime/instance-lock.ts';
import { parseCleanupCliOptions } from './cleanup-demo.ts';

const root = await mkdtemp(join(tmpdir(), 'commands-'));
afterAll(() => rm(root, { recursive: true }));

test('commands can be repeated, and the last one takes the demo data away again', async () => {
  expect(await run('migrate')).toBe('Database migration completed\n');
  expect(await run('seed')).toBe('Database seed completed\n');
  const demo = { accounts: 2, contacts: 3, conversations: 3, messages: 4, routingRules: 2, crmContacts: 1 };
  expect(JSON.parse(await run('seed-demo'))).toEqual({ created: true, ...demo, mockProfiles: 1 });
  expect(JSON.parse(await run('seed-demo'))).toEqual({ created: false, ...demo, mockProfiles: 1 });

  const scenario = JSON.parse(await run('seed-ux-scenario'));
  expect(scenario).toMatchObject({ followups: 5 });
  expect(JSON.parse(await run('seed-ux-scenario'))).toEqual(scenario);

  const { mode, planDigest } = JSON.parse(await run('cleanup-demo'));
  expect(mode).toBe('dry-run');
  const result = JSON.parse(await run('cleanup-demo', ['--apply', `--plan-digest=${planDigest}`]));
  expect(result).toMatchObject({ mode: 'apply', deleted: { accounts: 2 }, auditRecordsCreated: 1 });
  expect(JSON.parse(await run('cleanup-demo'))).toMatchObject({ mode: 'dry-run', hasTargets: false });
});

test('a command refuses the folder of a running server', async () => {
  const lock = await acquireInstanceLock({ VORN_DATA_ROOT: root });
  const refusal = { code: 1, stdout: '', stderr: `已在运行（进程 ${process.pid}）\n` };
  const runs = ['migrate', 'seed', 'seed-demo', 'seed-ux-scenario', 'cleanup-demo'].map((command) =>
    expect(run(command)).rejects.toMatchObject(refusal),
  );
  await Promise.all(runs);
  await lock.release();
});

test('a command ends with the reason before it opens a database', async () => {
  const production = {
    NODE_ENV: 'production',
    DATABASE_CLIENT: 'mysql',
    DATABASE_URL: 'mysql://nobody@127.0.0.1:1/none',
    SESSION_MASTER_KEY: Buffer.alloc(32).toString('base64'),
  };
  await expect(run('seed-demo', [], production)).rejects.toMatchObject({
    code: 1,
    stdout: '',
    stderr: 'Demo seed is disabled in production\n',
  });
  await expect(run('seed-ux-scenario', [], production)).rejects.toMatchObject({
    code: 1,
    stderr: 'UX scenario is disabled in production\n',
  });
  await expect(run('migrate', [], { DATABASE_CLIENT: 'oracle' })).rejects.toMatchObject({
    code: 1,
    stderr: 'DATABASE_CLIENT must be one of: embedded, postgres, mysql\n',
  });
});

test('a command that reaches no database server says so, also for a name with several addresses', async () => {
  const twoAddresses = `import dns from 'node:dns';
    dns.lookup = (_name, _options, answer) =>
      answer(null, [{ address: '127.0.0.1', family: 4 }, { address: '127.0.0.2', family: 4 }]);`;
  const unreachable = {
    DATABASE_CLIENT: 'postgres',
    DATABASE_URL: 'postgres://nobody@database.test:1/none',
    NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(twoAddresses)}`,
  };
  await expect(run('migrate', [], unreachable)).rejects.toMatchObject({
    code: 1,
    stderr: 'connect ECONNREFUSED 127.0.0.1:1\nconnect ECONNREFUSED 127.0.0.2:1\n',
  });
});

test.each([
  [[], { apply: false }],
  [['--plan-digest='], { apply: false }],
  [['--apply', '--plan-digest=a', '--plan-digest=b'], { apply: true, planDigest: 'a' }],
  [['--force'], 'Unknown cleanup argument'],
  [['--apply'], '--apply requires --plan-digest=<digest> from the latest dry-run'],
  [['--apply', '--plan-digest='], '--apply requires --plan-digest=<digest> from the latest dry-run'],
  [['--plan-digest=a'], '--plan-digest can only be used together with --apply'],
])('cleanup-demo %j', (args, expected) => {
  if (typeof expected === 'string') expect(() => parseCleanupCliOptions(args)).toThrow(expected);
  else expect(parseCleanupCliOptions(args)).toEqual(expected);
});

/** What a command prints when it is run on the data root of this file. */
async function run(command: string, args: string[] = [], settings: Record<string, string> = {}) {
  const program = join(import.meta.dirname, `${command}.ts`);
  const env = { PATH: process.env.PATH, VORN_DATA_ROOT: root, ...settings };
  return (await promisify(execFile)(process.execPath, [program, ...args], { env })).stdout;
}
