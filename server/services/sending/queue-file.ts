import { readFile } from 'node:fs/promises';
import { z } from 'zod';
import { hasErrorCode } from '../../../tools/error-code.ts';
import { removeDrafts, writeFileAtomically } from '../../../tools/files/atomic-file.ts';
import { detachAttachments } from '../../../tools/files/json-attachments.ts';
import { TaskChains } from '../../../tools/task-chains.ts';
import type { MediaContent } from '../../providers/channel-provider.ts';
import { QueueAttachments } from './queue-attachments.ts';
import { attachmentLost } from './refusals.ts';
import { type SendJob, type StoredJob, storedJobSchema } from './send-job.ts';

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
  readonly #attachments: QueueAttachments;
  readonly #content: () => QueueContent;
  readonly #writes = new TaskChains();
  #nextWrite: Promise<void> | undefined;
  #isClosed = false;

  /** Without a path the queue lives in memory only. */
  constructor(path: string | undefined, content: () => QueueContent) {
    this.#path = path;
    this.#attachments = new QueueAttachments((path ?? '').replace(/(\.json)?$/, '-attachments'));
    this.#content = content;
  }

  async read(): Promise<QueueContent> {
    const empty = { jobs: [], failed: [], history: [] };
    if (this.#path === undefined) return empty;
    try {
      await removeDrafts(this.#path);
      const { version, ...content } = fileSchema.parse(parseContent(await readFile(this.#path)));
      const jobs = await Promise.all(content.jobs.map((job) => this.#restore(job, 'queued')));
      const failed = await Promise.all(content.failed.map((job) => this.#restore(job, 'failed')));
      await this.#attachments.removeUnknown();
      return { ...content, jobs, failed };
    } catch (cause) {
      if (hasErrorCode(cause, 'ENOENT')) return empty;
      throw new Error('发送队列无法读取；请保留队列文件联系支持', { cause });
    }
  }

  async #restore(stored: StoredJob, usualState: SendJob['state']): Promise<SendJob> {
    const job = { ...stored, state: stored.state ?? usualState };
    if (job.kind !== 'media') return job;
    const { attachment, ...earlier } = job.command;
    const command = attachment ? await this.#attachments.restore(earlier, attachment) : earlier;
    if (command.buffer.length === 0) {
      return { ...job, command, canResend: false, reason: job.reason ?? attachmentLost };
    }
    // An older version kept it in the queue's file. One that can't be stored must not keep the program from starting.
    if (!attachment) await this.#attachments.store(command).catch(() => {});
    return { ...job, command };
  }

  /** Without its attachment no message may count as accepted. */
  async storeAttachment({ kind, command }: SendJob): Promise<void> {
    if (this.#path !== undefined && kind === 'media') await this.#attachments.store(command);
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
    if (this.#path === undefined) return;
    const written = this.#content();
    await writeFileAtomically(this.#path, this.#encode(written));
    await this.#attachments.keepOnly([...attachmentsOf(written), ...attachmentsOf(this.#content())]);
  }

  #encode({ jobs, failed, ...rest }: QueueContent): string {
    const toStore = (job: SendJob) => {
      if (job.kind !== 'media') return job;
      const { buffer: _, ...command } = job.command;
      const attachment = this.#attachments.nameOf(job.command);
      return { ...job, command: { ...command, ...(attachment ? { attachment } : { buffer: '' }) } };
    };
    return JSON.stringify({ ...rest, version: 2, jobs: jobs.map(toStore), failed: failed.map(toStore) });
  }
}

function attachmentsOf({ jobs, failed }: QueueContent): MediaContent[] {
  return [...jobs, ...failed].flatMap((job) => (job.kind === 'media' ? [job.command] : []));
}

/** In files of older versions the attachments together can be longer than one text may be. */
function parseContent(file: Buffer): unknown {
  const { text, attachments } = detachAttachments(file);
  return JSON.parse(text, (name, value) =>
    name === 'buffer' ? Buffer.from(attachments[value]?.toString('latin1') ?? '', 'base64') : value,
  );
}
