import type { SocketConfig } from 'baileys';
import { errorTypeOf } from '../../../tools/error-code.ts';
import type { Session } from './sessions.ts';

type LibraryLogger = SocketConfig['logger'];

const isHistoryFailure = /history|fetch stream|download|failed to process message|decrypt/i;
const isDownloadFailure = /fetch|download|stream|connect/i;

/** Logs why earlier chats could not be loaded, and gives the words for their owner. */
export function historyFailure({ id, needs }: Session, error: unknown, isDownload: boolean): string {
  const category = isDownload ? 'HISTORY_DOWNLOAD_FAILED' : 'HISTORY_PROTOCOL_FAILED';
  const facts = { accountId: id, category, errorType: errorTypeOf(error) };
  needs.logger.warn(facts, 'WhatsApp history processing failed');
  return isDownload
    ? '收到同步通知，但历史数据下载失败，请检查代理和网络后重试'
    : '同步协议处理未完成，请查看诊断后重试或重新关联';
}

/**
 * Listens to the library's chatter, which holds messages and keys, and lets none of it into our log. What it says of
 * history is said nowhere else.
 */
export function protocolLogger(session: Session): LibraryLogger {
  const { history } = session.needs;

  function listen(isWarning: boolean, fields: unknown, text?: string): void {
    const facts = typeof fields === 'object' && fields !== null ? (fields as Record<string, unknown>) : {};
    if (text === 'got history notification') {
      const { syncType } = (facts.histNotification ?? {}) as { syncType?: unknown };
      if (typeof syncType === 'number') void history.notification(session.id, syncType).catch(() => {});
    }
    if (!isWarning) return;
    const error = facts.err ?? facts.error;
    const hint = `${text ?? (typeof fields === 'string' ? fields : '')} ${error instanceof Error ? error.message : ''}`;
    if (!isHistoryFailure.test(hint)) return;
    void noteFailure(historyFailure(session, error, isDownloadFailure.test(hint))).catch(() => {});
  }

  /** The library says the same of any message that it can't open. Only while history comes in is it about that. */
  async function noteFailure(note: string): Promise<void> {
    if ((await history.status(session.id))?.status === 'syncing') await history.failure(session.id, note);
  }

  const chatter = (fields: unknown, text?: string) => listen(false, fields, text);
  const warning = (fields: unknown, text?: string) => listen(true, fields, text);
  const libraryLogger: LibraryLogger = {
    level: 'warn',
    child: () => libraryLogger,
    trace: chatter,
    debug: chatter,
    info: chatter,
    warn: warning,
    error: warning,
  };
  return libraryLogger;
}
