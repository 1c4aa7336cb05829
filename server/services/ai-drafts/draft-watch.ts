import { AI_DRAFT_TIMEOUT_MS } from '../../../shared/ai-drafts/draft.ts';
import { DomainError } from '../../../shared/domain-error.ts';

const POLL_MS = 300;

/** Where a generation may get stuck, for the user. */
type DraftPhase = '摘要整理' | '模型调用' | '后处理';

/** Ends a generation that takes too long, that nobody waits for any more, or whose conversation has moved on. */
export class DraftWatch {
  phase: DraftPhase = '摘要整理';
  readonly signal: AbortSignal;
  readonly #limit = AbortSignal.timeout(AI_DRAFT_TIMEOUT_MS);
  readonly #poll: NodeJS.Timeout;

  constructor(isActive: () => Promise<boolean>, ...ends: AbortSignal[]) {
    const retired = new AbortController();
    this.signal = AbortSignal.any([this.#limit, retired.signal, ...ends]);
    let isAsking = false;
    this.#poll = setInterval(async () => {
      if (isAsking) return;
      isAsking = true;
      // Who can't tell whether anybody still wants the draft doesn't pay for it.
      if (!(await isActive().catch(() => false))) retired.abort();
      isAsking = false;
    }, POLL_MS);
  }

  stop(): void {
    clearInterval(this.#poll);
  }

  /** How the run ends that failed with the error, and what the user is told. */
  ending(error: unknown): { status: 'failed' | 'cancelled'; refusal: DomainError } {
    if (this.#limit.aborted) {
      const message = `生成超时（45 秒，卡在${this.phase}）。已整理的摘要会保留，请重试`;
      return { status: 'failed', refusal: new DomainError('AI_DRAFT_TIMEOUT', 504, message) };
    }
    if (this.signal.aborted) {
      return { status: 'cancelled', refusal: new DomainError('AI_DRAFT_CANCELLED', 409, '已取消生成') };
    }
    if (error instanceof DomainError) return { status: 'failed', refusal: error };
    const message = '建议处理未完成，请检查本地服务后重试';
    return { status: 'failed', refusal: new DomainError('AI_DRAFT_PROCESSING', 502, message) };
  }
}
