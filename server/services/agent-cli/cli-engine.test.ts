import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { patience } from '../../../test/patience.ts';
import { type AgentScript, agentBinary, scriptAgent } from '../../../test/stand-ins/agent-cli.ts';
import { ManualClock } from '../../../test/stand-ins/manual-clock.ts';
import { CliEngine } from './cli-engine.ts';

const key = 'sk-abcdefghijkl1234';
const EARLY = '本机 CLI 进程提前退出（常见原因：CLI 未登录）';
const common = [
  ...['--output-format', 'stream-json', '--no-session-persistence', '--permission-mode', 'plan'],
  '--max-turns',
];
const tools = ['--disallowedTools', 'Write,Edit,Glob,Grep,WebFetch,WebSearch,Agent'];

function buildEngine(
  script: AgentScript,
  given: { cliWarm?: boolean; cliBinary?: string; cliSkillsDirs?: string } = {},
) {
  const agent = scriptAgent(script);
  const clock = new ManualClock();
  const cliWorkspacePath = join(agent.folder, 'a', 'workspace');
  const engine = new CliEngine({
    clock,
    config: { cliBinary: agentBinary, cliTimeoutSeconds: 90, cliWorkspacePath, cliWarm: false, ...given },
  });
  onTestFinished(() => engine.dispose());
  return { agent, clock, engine, cliWorkspacePath };
}

/** Ready agents, started ahead. */
async function buildWarmEngine(script: AgentScript = {}) {
  const built = buildEngine(script, { cliWarm: true });
  const { agent, clock, engine } = built;
  const warming = engine.warmup();
  // One start was for its version.
  await agent.seen('start', 3);
  await clock.pass(2500);
  await warming;
  return built;
}

test('a prompt reaches a new agent as plain text, with nothing of the server or its host', async () => {
  const cliBinary = relative('.', agentBinary);
  const { agent, engine, cliWorkspacePath } = buildEngine({}, { cliSkillsDirs: '/skills', cliBinary });
  const hidden = {
    CODEBUDDY_CONFIG_DIR: 'x',
    CLIENT_INFO_A: 'x',
    BASH_ENV: 'x',
    SESSION_MASTER_KEY: 'x',
    DATABASE_URL: 'x',
    HTTPS_PROXY: 'http://127.0.0.1:7890',
    http_proxy: 'HTTP://LOCALHOST',
  };
  const kept = { all_proxy: 'socks5://127.0.0.1:1', HTTP_PROXY: 'http://127.0.0.10:1' };
  for (const [name, value] of Object.entries({ ...hidden, ...kept, NO_PROXY: 'a.example' })) {
    vi.stubEnv(name, value);
  }
  const prompt = 'Line 1\n"Line" 2 – 你好';
  const run = { prompt, model: ' glm-5.3 ', effort: 'HIGH', maxTurns: 50 };
  expect(await engine.run(run)).toEqual({
    text: 'The answer',
    model: 'glm-5.3',
    durationMs: expect.any(Number),
  });
  const [start] = agent.events('start');
  const choice = ['--effort', 'high', '--model', 'glm-5.3'];
  expect(start?.args).toEqual(['--print', ...common, '20', ...tools, ...choice]);
  expect(start?.cwd).toBe(cliWorkspacePath);
  expect(agent.events('request')).toMatchObject([{ request: prompt }]);
  const fixed = { NO_PROXY: '*', no_proxy: '*', NO_COLOR: '1', FORCE_COLOR: '0' };
  expect(start?.environment).toMatchObject({ ...kept, ...fixed, CODEBUDDY_SESSION_SKILL_DIRS: '/skills' });
  expect(Object.keys(start?.environment ?? {})).not.toEqual(
    expect.arrayContaining([expect.toSatisfy((name) => name in hidden)]),
  );
});

test('agents are started ahead, asked once and replaced while there is room', async () => {
  const { agent, clock, engine } = await buildWarmEngine();
  const warm = ['--print', '--input-format', 'stream-json', ...common, '2', ...tools];
  const [, ...pooled] = agent.events('start');
  expect(pooled.map(({ args }) => args)).toEqual(
    expect.arrayContaining([warm, [...warm, '--model', 'deepseek-v4.1-flash']]),
  );

  // Of two prompts at a time one finds an agent, and another model finds none.
  const prompts = [{ prompt: 'a' }, { prompt: 'b', model: 'GLM-5.3' }, { prompt: 'c', model: 'glm-5.3' }];
  const results = await Promise.all(prompts.map((input) => engine.run(input)));
  expect(results.map(({ text }) => text)).toEqual(Array(3).fill('The answer'));
  const asked = agent.events('request').map(({ pid }) => pid);
  expect(new Set(asked).size).toBe(3);
  expect(asked.filter((pid) => pooled.some((start) => start.pid === pid))).toHaveLength(1);
  expect(agent.events('request')[0]?.request).toMatchObject({
    message: { role: 'user', content: [{ type: 'text' }] },
  });
  // Three that had answered end by themselves. One was started in their place.
  await agent.seen('end', 4);
  await agent.seen('start', 6);

  await clock.pass(2500);
  await clock.pass(30 * 60_000);
  await agent.seen('end', 6);
  expect(agent.events('SIGTERM')).toEqual([]);
});

test('an agent that has ended while it waited is passed over, and none outlives the engine', async () => {
  const { agent, clock, engine } = await buildWarmEngine({ ignoreTerm: true });
  for (const { pid } of agent.events('start').slice(1)) process.kill(pid, 'SIGKILL');
  // It takes a moment until their end is known.
  await expect.poll(async () => (await engine.run({ prompt: 'a' })).text).toBe('The answer');
  engine.dispose();
  await vi.waitFor(async () => {
    await clock.pass(3000);
    for (const { pid } of agent.events('start')) expect(() => process.kill(pid, 0)).toThrow('ESRCH');
  }, patience);
  await expect(engine.run({ prompt: 'a' })).rejects.toThrow(EARLY);
});

const SILENT = '本机 CLI 没有返回任何内容（常见原因：CLI 未登录）';
const unsigned = { type: 'result', subtype: 'error_during_execution', errors: [' ', 'Please sign in'] };
test.each<[string, AgentScript, string, string]>([
  ['dies before it is asked', { dieBefore: true }, SILENT, EARLY],
  [
    'dies with its keys on its lips',
    { dieAfterRequest: true, stderr: `No ${key}, bearer abcdefghijklmnop.q` },
    'No [REDACTED_API_KEY], bearer [REDACTED]',
    'No [REDACTED_API_KEY], bearer [REDACTED]',
  ],
  ['is not signed in', { events: [unsigned] }, 'Please sign in', 'Please sign in'],
  ['answers nothing', { events: [{ type: 'result', subtype: 'success' }] }, SILENT, SILENT],
])('an agent that %s', async (_, script, coldMessage, warmMessage) => {
  await expect(buildEngine(script).engine.run({ prompt: 'a' })).rejects.toThrow(coldMessage);
  const warm = buildEngine(script, { cliWarm: true });
  await expect(warm.engine.run({ prompt: 'a' })).rejects.toThrow(warmMessage);
});

test('an agent that does not come to an end is stopped, also when it does not listen', async () => {
  for (const cliWarm of [false, true]) {
    const { agent, clock, engine } = buildEngine({ isSilent: true, ignoreTerm: true }, { cliWarm });
    const run = engine.run({ prompt: 'a', timeoutMs: 1000 });
    const failure = expect(run).rejects.toThrow('本机 CLI 执行超过 5 秒，已停止');
    await agent.seen('request', 1);
    await clock.pass(5000);
    if (!cliWarm) {
      await agent.seen('SIGTERM', 1);
      await clock.pass(3000);
    }
    await failure;
  }
});

test('an answer does not wait for what the agent has left running', async () => {
  const { agent, clock, engine } = buildEngine({ leavesHelper: true });
  onTestFinished(() => {
    for (const { pid } of agent.events('helper')) process.kill(pid);
  });
  const run = engine.run({ prompt: 'a' });
  await agent.seen('end', 1);
  expect(await clock.during(run)).toMatchObject({ text: 'The answer' });
});

test('an answer is found after a flood of other lines', async () => {
  for (const cliWarm of [false, true]) {
    const { engine } = buildEngine({ flood: 6000 }, { cliWarm });
    expect(await engine.run({ prompt: 'a' })).toMatchObject({ text: 'The answer' });
  }
});

test('whether there is an agent is asked again after a while, and its version is the last line', async () => {
  const skills = mkdtempSync(join(tmpdir(), 'quorvel-skills-'));
  for (const name of ['b', 'a', 'no-skill']) mkdirSync(join(skills, name));
  for (const name of ['b', 'a']) writeFileSync(join(skills, name, 'SKILL.md'), '');
  const { agent, clock, engine } = buildEngine({}, { cliSkillsDirs: skills });
  expect(await engine.status()).toMatchObject({
    available: true,
    version: '2.9.1',
    reason: '',
    binary: agentBinary,
    skillsDirs: skills,
    skills: ['a', 'b'],
    defaultModel: 'deepseek-v4.1-flash',
  });
  await clock.pass(4 * 60_000);
  await engine.status();
  expect(agent.events('start')).toHaveLength(1);
  agent.script({ version: ' \n' });
  expect(await engine.status(true)).toMatchObject({
    available: false,
    reason: `${agentBinary} 已启动但没有输出版本号`,
  });
  await clock.pass(19_000);
  await engine.status();
  expect(agent.events('start')).toHaveLength(2);
  await clock.pass(2000);
  agent.script({ exitCode: 3, stderr: `no\n  key ${key}` });
  expect(await engine.status()).toMatchObject({
    reason: `${agentBinary} 启动失败：no key [REDACTED_API_KEY]`,
  });

  agent.script({ startMs: 600_000 });
  const slow = engine.status(true);
  await agent.seen('start', 4);
  await clock.pass(20_000);
  expect(await slow).toMatchObject({ reason: `${agentBinary} 启动超时（20 秒未退出）` });
});

test('a missing program is told in words', async () => {
  const { engine } = buildEngine({}, { cliBinary: '/nowhere/agent' });
  expect(await engine.status()).toMatchObject({ reason: '未找到可执行文件 /nowhere/agent' });
  await expect(engine.run({ prompt: 'a' })).rejects.toThrow(
    /^本机 CLI 无法启动（\/nowhere\/agent）：.*ENOENT/,
  );
  vi.stubEnv('PATH', '');
  const bare = buildEngine({}, { cliBinary: ' ', cliWarm: true });
  expect(await bare.engine.status()).toMatchObject({
    available: false,
    reason: 'codebuddy 启动失败（退出码 ENOENT）',
  });
  await bare.engine.warmup();
  await expect(bare.engine.run({ prompt: 'a' })).rejects.toThrow(EARLY);
});
