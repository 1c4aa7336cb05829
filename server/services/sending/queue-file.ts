import { readFile } from 'node:fs/promises';
import { z } from 'zod';
import { hasErrorCode } from '../../../tools/error-code.ts';
import { writeFileAtomically } from '../../../tools/files/atomic-file.ts';
import { detachAttachments } from '../../../tools/files/json-attachments.ts';
import { TaskChains } from '../../../tools/task-chains.ts';
import type { MediaContent } from '../../providers/channel-provider.ts';
import { type SendJob, storedJobSchema } from './send-job.ts';

const sentEntrySchema = z.object({
  owner: z.string(),
  accountId: z.string(),
  conversationId: z.string(),
  /** In ms. */
  time: z.number(),
  /** The fingerprint of what was sent. */
  template: z.string(),
});

/** A message that was sent within the last hour. */
export type SentEntry = z.infer<typeof sentEntrySchema>;

const fileSchema = z.object({
  version: z.union([z.literal(1), z.literal(2)]),
  jobs: z.array(storedJobSchema),
  failed: z.array(storedJobSchema).default([]),
  history: z.array(sentEntrySchema).default([]),
  // Older versions counted here. They still find what they left.
  firstSends: z.unknown().optional(),
  daily: z.unknown().optional(),
});

export interface QueueContent {
  /** On their way, the oldest first. */
  jobs: SendJob[];
  /** Waiting for a decision: `unknown` and `failed`. */
  failed: SendJob[];
  history: SentEntry[];
  firstSends?: unknown;
  daily?: unknown;
}

/** The queue's file. Everything that must outlive this process is in it before the next step is taken. */
export class QueueFile {
  readonly #path: string | undefined;
  readonly #content: () => QueueContent;
  readonly #writes = new TaskChains();
  readonly #commands = new WeakMap<SendJob['command'], Buffer>();
  #nextWrite: Promise<void> | undefined;
  #isClosed = false;

  /** Without a path the queue lives in memory only. */
  constructor(path: string | undefined, content: () => QueueContent) {
    this.#path = path;
    this.#content = content;
  }

  async read(): Promise<QueueContent> {
    const empty = { jobs: [], failed: [], history: [] };
    if (this.#path === undefined) return empty;
    try {
      const { version, ...content } = fileSchema.parse(parseContent(await readFile(this.#path)));
      const { jobs, failed } = content;
      return {
        ...content,
        jobs: jobs.map((job) => ({ ...job, state: job.state ?? 'queued' })),
        failed: failed.map((job) => ({ ...job, state: job.state ?? 'failed' })),
      };
    } catch (cause) {
      if (hasErrorCode(cause, 'ENOENT')) return empty;
      throw new Error('发送队列无法读取；请保留队列文件联系支持', { cause });
    }
  }

  /** Ends when the file holds the queue as it is now. Writes that wait for an earlier one are one write. */
  write(): Promise<void> {
    this.#nextWrite ??= this.#writes.run('file', () => {
      this.#nextWrite = undefined;
      return this.#writeNow();
    });
    return this.#nextWrite;
  }

  /** Writes for the last time. What still ends later must not touch the file of the next process. */
  async close(): Promise<void> {
    try {
      await this.write();
    } finally {
      this.#isClosed = true;
    }
  }

  async #writeNow(): Promise<void> {
    if (this.#isClosed) throw new Error('The send queue is closed');
    if (this.#path !== undefined) await writeFileAtomically(this.#path, this.#encode(this.#content()));
  }

  #encode({ jobs, failed, ...rest }: QueueContent): Buffer {
    const start = JSON.stringify({ ...rest, version: 2 }).slice(0, -1);
    return Buffer.concat([
      Buffer.from(`${start},"jobs":[`),
      ...this.#encodeJobs(jobs),
      Buffer.from('],"failed":['),
      ...this.#encodeJobs(failed),
      Buffer.from(']}'),
    ]);
  }

  #encodeJobs(jobs: SendJob[]): Buffer[] {
    return jobs.flatMap(({ command, ...facts }, index) => [
      Buffer.from(`${index > 0 ? ',' : ''}{"command":`),
      this.#encodeCommand(command),
      Buffer.from(`,${JSON.stringify(facts).slice(1)}`),
    ]);
  }

  /** Once for each job: it never changes, and an attachment takes long. */
  #encodeCommand(command: SendJob['command']): Buffer {
    const known = this.#commands.get(command);
    if (known) return known;
    const encoded = 'buffer' in command ? encodeMedia(command) : Buffer.from(JSON.stringify(command));
    this.#commands.set(command, encoded);
    return encoded;
  }
}

/** Failed attachments stay until the user decides, and together they can be longer than one text may be. */
function parseContent(file: Buffer): unknown {
  const { text, attachments } = detachAttachments(file);
  return JSON.parse(text, (name, value) =>
    name === 'buffer' ? (attachments[value]?.toString('latin1') ?? value) : value,
  );
}

function encodeMedia({ buffer, ...rest }: MediaContent): Buffer {
  return Buffer.concat([
    Buffer.from(JSON.stringify(rest).slice(0, -1)),
    Buffer.from(`,"buffer":"${buffer.toString('base64')}"}`, 'latin1'),
  ]);
}
