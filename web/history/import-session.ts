import type {
  DateOrder,
  DuplicatePolicy,
  HistoryImportBatch,
  HistoryImportPreview,
} from '../../shared/history/history-records.ts';
import { ownTimeZone } from '../../shared/own-time-zone.ts';
import { apiClient } from '../api/api-client.ts';

/** The server reads no larger file. */
const FILE_LIMIT_BYTES = 50 * 1024 * 1024;

export interface ImportState {
  /** Of day and month in the file. */
  dateOrder: DateOrder;
  /** In which the phone wrote the times. */
  timeZone: string;
  /** Whose chat takes the user's own messages when the file has several customers; empty for none. */
  target: string;
  busy: '' | 'parsing' | 'importing';
  error: string;
  file?: File | undefined;
  preview?: HistoryImportPreview | undefined;
  result?: HistoryImportBatch | undefined;
  /** In lines of the file. */
  progress?: { processed: number; total: number } | undefined;
}

/**
 * The import of one exported chat into an account, step by step. It goes on while nothing shows it; `subscribe` and
 * `snapshot` fit `useSyncExternalStore`.
 */
export class ChatExportImportSession {
  readonly accountId: string;
  #state: ImportState = {
    dateOrder: 'dmy',
    timeZone: ownTimeZone(),
    target: '',
    busy: '',
    error: '',
  };
  readonly #listeners = new Set<() => void>();
  /** The request that is waited for. */
  #waiting: AbortController | undefined;

  constructor(accountId: string) {
    this.accountId = accountId;
  }

  readonly snapshot = (): ImportState => this.#state;

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  };

  update(change: Partial<ImportState>): void {
    this.#state = { ...this.#state, ...change };
    for (const listener of this.#listeners) listener();
  }

  /** Puts away what became of the file; the file itself stays. */
  reset(): void {
    if (this.#state.busy) return;
    this.update({ preview: undefined, result: undefined, progress: undefined, error: '', target: '' });
  }

  /** Has the server read the file. */
  async parse(file: File, dateOrder = this.#state.dateOrder, timeZone = this.#state.timeZone): Promise<void> {
    if (this.#state.busy) return;
    this.reset();
    this.update({ file, dateOrder, timeZone });
    if (!/\.(txt|zip)$/i.test(file.name)) {
      this.update({ error: '仅支持 WhatsApp 导出 TXT / ZIP' });
    } else if (file.size > FILE_LIMIT_BYTES) {
      this.update({ error: '文件超过 50 MB，请拆分后导入' });
    } else {
      await this.#wait('parsing', '解析失败，请重新选择文件', async (waiting) => {
        const { accountId } = this;
        const { signal } = waiting;
        const onProgress = (processed: number, total: number) => {
          if (waiting === this.#waiting) this.update({ progress: { processed, total } });
        };
        const read = apiClient.previewWhatsAppHistory;
        return { preview: await read(file, accountId, dateOrder, signal, onProgress, timeZone) };
      });
    }
  }

  /** Says which participant is the user, or that the file holds nothing of theirs. */
  async identify(selfName: string | null): Promise<void> {
    await this.#decide('身份确认失败', (previewId) => {
      this.update({ target: '' });
      return apiClient.identifyWhatsAppHistory(previewId, selfName);
    });
  }

  /** Says where the chat belongs; null is a conversation of its own. */
  async map(targetConversationId: string | null, duplicatePolicy?: DuplicatePolicy): Promise<void> {
    await this.#decide('映射失败', (previewId) =>
      apiClient.mapWhatsAppHistory(previewId, targetConversationId, duplicatePolicy),
    );
  }

  /** Stores the chat. */
  async confirm(): Promise<void> {
    const { busy, preview, result, target } = this.#state;
    if (busy || !preview || result) return;
    const { accountId } = this;
    const input = { accountId, previewId: preview.previewId, ...(target && { outboundTo: target }) };
    await this.#wait('importing', '导入失败，请重试', async ({ signal }) => ({
      result: await apiClient.importWhatsAppHistory(input, signal),
    }));
  }

  async cancel(): Promise<void> {
    const { busy, preview } = this.#state;
    const waiting = this.#waiting;
    try {
      if (busy === 'importing' && preview) await apiClient.cancelWhatsAppHistory(preview.previewId);
    } catch (error) {
      this.update({ error: messageOf(error) || '取消失败，任务仍在运行' });
      return;
    }
    // The import may have come to its end just now, and its result says how.
    if (waiting !== this.#waiting) return;
    waiting?.abort();
    this.#waiting = undefined;
    const error = '已停止后续批次，已保存记录保留；请在任务中心查看结果';
    this.update({ busy: '', progress: undefined, error });
  }

  async #decide(failure: string, send: (previewId: string) => Promise<HistoryImportPreview>): Promise<void> {
    const { busy, preview } = this.#state;
    if (busy || !preview) return;
    await this.#wait('parsing', failure, async () => {
      const decided = await send(preview.previewId);
      // After a cancellation too: the server has noted the decision, and an import would follow it.
      if (this.#state.preview?.previewId === decided.previewId) this.update({ preview: decided });
      return {};
    });
  }

  /** Runs one request, and takes over what comes of it unless the user has gone on to something else. */
  async #wait(
    busy: 'parsing' | 'importing',
    failure: string,
    ask: (waiting: AbortController) => Promise<Partial<ImportState>>,
  ): Promise<void> {
    const waiting = new AbortController();
    this.#waiting = waiting;
    this.update({ busy, error: '' });
    const outcome = await ask(waiting).catch((error: unknown) => ({ error: messageOf(error) || failure }));
    if (waiting !== this.#waiting) return;
    this.#waiting = undefined;
    this.update({ ...outcome, busy: '' });
  }
}

function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : '';
}

const sessions = new Map<string, ChatExportImportSession>();

/** The one import of the account, for as long as the page lives. */
export function chatImportSessionFor(accountId: string): ChatExportImportSession {
  const session = sessions.get(accountId) ?? new ChatExportImportSession(accountId);
  sessions.set(accountId, session);
  return session;
}
