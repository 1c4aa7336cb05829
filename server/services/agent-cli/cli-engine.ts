import type { ChildProcessWithoutNullStreams } from 'node:child_process';
import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { type Clock, systemClock } from '../../../tools/clock.ts';
import { startProgram } from '../../../tools/runtime/foreign-program.ts';
import {
  AUTO_REPLY_SKILL,
  CLI_EFFORT_LEVELS,
  CLI_MODEL_DEFAULT,
  CLI_MODEL_IDS,
  RESOURCE_SCOUT_SKILL,
  sanitizeCliEffort,
  sanitizeCliModel,
} from './allowed-values.ts';
import { CliWorker, EARLY_EXIT } from './cli-worker.ts';
import { runCold, runToEnd } from './cold-run.ts';
import { cliProcessEnvironment } from './environment.ts';
import { listInstalledSkills, resolveCliBinary, resolveSkillsDirs } from './locate.ts';
import { type CliChoice, coldArguments, warmArguments } from './protocol.ts';
import { type CliRunResult, redact } from './run-result.ts';
import { WarmPool } from './warm-pool.ts';

const PROBE_LIMIT_MS = 20_000;
const SUCCESS_TTL_MS = 5 * 60_000;
const FAILURE_TTL_MS = 20_000;
const MIN_LIMIT_MS = 5000;

interface CliEngineNeeds {
  config: {
    cliBinary?: string | undefined;
    cliTimeoutSeconds: number;
    cliWorkspacePath: string;
    cliSkillsDirs?: string | undefined;
    /** Whether agents are started ahead. */
    cliWarm: boolean;
  };
  clock?: Clock;
}

export interface CliRunInput {
  prompt: string;
  /** Not on the list of allowed models: the agent's own default. */
  model?: string | undefined;
  effort?: string | undefined;
  /** 1 to 20. An agent that was started ahead has two, whatever is asked for. */
  maxTurns?: number;
  /** At least 5 s. */
  timeoutMs?: number;
}

/** Whether the agent can be used, and how. */
export interface CliStatus {
  available: boolean;
  /** The command or path that was tried. */
  binary: string;
  version: string;
  /** Why it is not available, for the user. */
  reason: string;
  defaultModel: string;
  models: string[];
  efforts: string[];
  skillsDirs: string;
  skills: string[];
  autoReplySkill: string;
  resourceScoutSkill: string;
}

/** Has a coding agent on this machine, CodeBuddy Code, write answers. */
export class CliEngine {
  readonly #config: CliEngineNeeds['config'];
  readonly #clock: Clock;
  readonly #pool: WarmPool;
  #status: { probedAt: number; status: CliStatus } | undefined;
  #isDisposed = false;

  constructor({ config, clock = systemClock }: CliEngineNeeds) {
    this.#config = config;
    this.#clock = clock;
    this.#pool = new WarmPool((choice) => this.#startWorker(choice), clock);
  }

  /** Never fails. A program that was found is looked for again after 5 minutes, one that wasn't after 20 s. */
  async status(force = false): Promise<CliStatus> {
    const last = this.#status;
    const lifetimeMs = last?.status.available ? SUCCESS_TTL_MS : FAILURE_TTL_MS;
    const probedAt = this.#clock.now();
    if (last && !force && probedAt - last.probedAt < lifetimeMs) return last.status;
    const status = await this.#probe();
    this.#status = { probedAt, status };
    return status;
  }

  /** Starts those agents ahead that are asked for most, if there is one to start. */
  async warmup(): Promise<void> {
    if (!this.#config.cliWarm || !(await this.status()).available) return;
    const models = ['', CLI_MODEL_DEFAULT];
    await Promise.all(models.map((model) => this.#pool.fill({ model, effort: '' })));
  }

  /** What the agent answers to a prompt. A failure says in Chinese what is wrong, and holds no key. */
  async run(input: CliRunInput): Promise<CliRunResult> {
    const choice = { model: sanitizeCliModel(input.model), effort: sanitizeCliEffort(input.effort) };
    const limitMs = Math.max(MIN_LIMIT_MS, input.timeoutMs ?? this.#config.cliTimeoutSeconds * 1000);
    try {
      if (this.#config.cliWarm) return await this.#runWarm(input.prompt, choice, limitMs);
      const maxTurns = Math.min(20, Math.max(1, input.maxTurns ?? 3));
      const child = await this.#start(coldArguments(choice, maxTurns)).catch((error: Error) => {
        throw new Error(`本机 CLI 无法启动（${this.#binary}）：${error.message}`);
      });
      return await runCold(child, { prompt: input.prompt, limitMs, clock: this.#clock });
    } catch (error) {
      throw new Error(redact((error as Error).message));
    }
  }

  /** Ends all that waits for work, and starts nothing more. A run that is under way has its agent until it ends. */
  dispose(): void {
    this.#isDisposed = true;
    this.#pool.close();
  }

  async #runWarm(prompt: string, choice: CliChoice, limitMs: number): Promise<CliRunResult> {
    const worker =
      this.#pool.take(choice) ??
      (await this.#startWorker(choice).catch(() => {
        throw new Error(EARLY_EXIT);
      }));
    try {
      return await worker.answer(prompt, limitMs);
    } finally {
      worker.end();
      this.#pool.fill(choice);
    }
  }

  async #startWorker(choice: CliChoice): Promise<CliWorker> {
    return new CliWorker(await this.#start(warmArguments(choice)), this.#clock);
  }

  async #start(args: string[]): Promise<ChildProcessWithoutNullStreams> {
    const cwd = await this.#workspace();
    if (this.#isDisposed) throw new Error('The server is ending');
    return startProgram(this.#binary, args, { cwd, env: this.#environment, clock: this.#clock });
  }

  /** A folder in which the agent finds nothing to explore. */
  async #workspace(): Promise<string> {
    const { cliWorkspacePath } = this.#config;
    return mkdir(cliWorkspacePath, { recursive: true }).then(
      () => cliWorkspacePath,
      () => tmpdir(),
    );
  }

  /** Found anew each time, since it may be installed while the server runs. */
  get #binary(): string {
    return resolveCliBinary(this.#config.cliBinary);
  }

  get #environment(): NodeJS.ProcessEnv {
    const skillsDirs = resolveSkillsDirs(this.#config.cliSkillsDirs);
    return {
      ...cliProcessEnvironment(),
      ...(skillsDirs && { CODEBUDDY_SESSION_SKILL_DIRS: skillsDirs }),
    };
  }

  async #probe(): Promise<CliStatus> {
    const binary = this.#binary;
    const skillsDirs = resolveSkillsDirs(this.#config.cliSkillsDirs);
    const found = await this.#findVersion(binary);
    return {
      available: 'version' in found,
      binary,
      version: '',
      reason: '',
      ...found,
      defaultModel: CLI_MODEL_DEFAULT,
      models: CLI_MODEL_IDS,
      efforts: CLI_EFFORT_LEVELS,
      skillsDirs,
      skills: listInstalledSkills(skillsDirs),
      autoReplySkill: AUTO_REPLY_SKILL,
      resourceScoutSkill: RESOURCE_SCOUT_SKILL,
    };
  }

  async #findVersion(binary: string): Promise<{ version: string } | { reason: string }> {
    if (/[\\/]/.test(binary) && !existsSync(binary)) return { reason: `未找到可执行文件 ${binary}` };
    try {
      const child = await startProgram(binary, ['--version'], { env: this.#environment, clock: this.#clock });
      // Warnings may stand before the version: the last line counts.
      let version = '';
      const onLine = (line: string) => {
        version = line.trim() || version;
      };
      const run = await runToEnd(child, { limitMs: PROBE_LIMIT_MS, clock: this.#clock, onLine });
      if (run.isTimedOut) return { reason: `${binary} 启动超时（20 秒未退出）` };
      if (run.code !== 0) {
        const stderr = redact(run.stderr).replace(/\s+/g, ' ').trim().slice(0, 160);
        return { reason: `${binary} 启动失败${stderr ? `：${stderr}` : `（退出码 ${run.code ?? '未知'}）`}` };
      }
      for (const line of run.stderr.split('\n')) onLine(line);
      return version ? { version: version.slice(0, 80) } : { reason: `${binary} 已启动但没有输出版本号` };
    } catch (error) {
      return { reason: `${binary} 启动失败（退出码 ${(error as NodeJS.ErrnoException).code ?? '未知'}）` };
    }
  }
}
