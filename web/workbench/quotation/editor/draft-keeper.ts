import {
  type QuotationDraft,
  type QuotationDraftInput,
  quotationDraftInputSchema,
} from '../../../../shared/quotation/quotation-draft.ts';
import { apiClient } from '../../../api/api-client.ts';
import { isOutcomeUnknown } from '../../../api/repeatable-request.ts';
import { isRefusedAs } from '../../../api/request.ts';

/** What can be saved of the input; nothing while something in it is wrong. */
export function checkedDraft(input: QuotationDraftInput): QuotationDraftInput | undefined {
  return quotationDraftInputSchema.safeParse(plain(input)).data;
}

/** Where in the input something is too long or missing, as the names that lead there. */
export function draftFault(input: QuotationDraftInput): PropertyKey[] | undefined {
  return quotationDraftInputSchema.safeParse(plain(input)).error?.issues[0]?.path;
}

/**
 * Tells apart what the user would call another draft. Costs come and go with the confirmed price: a draft that was only
 * opened has not changed.
 */
export function quotationDraftFingerprint(draft: QuotationDraftInput): string {
  const { id, revision, quotationNumber, quotedRevision, createdAt, updatedAt, ...input } = plain(
    draft,
  ) as QuotationDraft;
  const whole = { showQuantityPrices: true, ...input };
  return JSON.stringify(checkedDraft(whole) ?? whole, withoutCosts);
}

const plain = (draft: QuotationDraftInput): QuotationDraftInput => JSON.parse(JSON.stringify(draft));
const withoutCosts = (key: string, value: unknown) =>
  key === 'costItems' || key === 'costCurrency' ? undefined : value;

/** One draft on the server, as one window saves it. */
export class DraftKeeper {
  stored: QuotationDraft | undefined;
  /** Of what is stored. */
  fingerprint: string | undefined;
  #creationId = crypto.randomUUID();
  #isRemoved = false;
  /** What the server may have stored, though it never said so. */
  readonly #unanswered = new Set<string>();

  constructor(stored: QuotationDraft | undefined) {
    if (stored) this.#take(stored);
  }

  async save(typed: QuotationDraftInput): Promise<QuotationDraft> {
    const input = checkedDraft(typed);
    if (!input) throw new Error('请检查产品数量、草稿名称与核算参数后保存。');
    const fingerprint = quotationDraftFingerprint(input);
    try {
      let saved = this.#take(await this.#send(input));
      // A first save that was repeated answers with what the first attempt held.
      if (this.fingerprint !== fingerprint) saved = this.#take(await this.#send(input));
      this.#unanswered.clear();
      return saved;
    } catch (error) {
      if (isOutcomeUnknown(error)) this.#unanswered.add(fingerprint);
      throw error;
    }
  }

  /** A save that is on its way meanwhile brings nothing back. */
  async remove(): Promise<void> {
    this.#isRemoved = true;
    try {
      await apiClient.deleteQuotationDraft(this.stored?.id ?? '');
    } catch (error) {
      // Another window was faster, or an earlier answer was lost.
      if (isRefusedAs(error, 'QUOTATION_DRAFT_NOT_FOUND')) return;
      this.#isRemoved = false;
      throw error;
    }
  }

  async #send(input: QuotationDraftInput): Promise<QuotationDraft> {
    const { stored } = this;
    if (!stored) return apiClient.saveQuotationDraft(input, undefined, this.#creationId);
    try {
      return await apiClient.saveQuotationDraft(input, stored);
    } catch (error) {
      if (!this.#isRemoved && isRefusedAs(error, 'QUOTATION_DRAFT_NOT_FOUND')) {
        // Deleted in another window: what is typed here goes on as a new one. Under the old id a third window, which still
        // shows the deleted one, would save over it.
        if (this.stored === stored) {
          this.stored = undefined;
          this.fingerprint = undefined;
          this.#creationId = crypto.randomUUID();
        }
        return this.#send(input);
      }
      if (!isDraftConflict(error) || this.#unanswered.size === 0) throw error;
      // The other window may be this one: an earlier save arrived, and only its answer was lost.
      const latest = await apiClient.quotationDraft(stored.id);
      if (!this.#unanswered.has(quotationDraftFingerprint(latest))) throw error;
      return apiClient.saveQuotationDraft(input, latest);
    }
  }

  #take(saved: QuotationDraft): QuotationDraft {
    this.stored = saved;
    this.fingerprint = quotationDraftFingerprint(saved);
    return saved;
  }
}

export function isDraftConflict(error: unknown): boolean {
  return isRefusedAs(error, 'QUOTATION_DRAFT_CONFLICT');
}
