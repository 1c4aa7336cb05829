import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { DomainError } from '../../../shared/domain-error.ts';
import {
  isQuoted,
  type QuotationDraft,
  type QuotationDraftInput,
} from '../../../shared/quotation/quotation-draft.ts';
import { OwnerJsonFile } from '../../../tools/files/owner-json-file.ts';
import type { QuotationDrafts } from '../accounts/account-removal.ts';

const MOST_DRAFTS = 500;

/** The draft that a save is meant for: a new one, perhaps asked for a second time, or a known one as it was read. */
type DraftToSave = { createId?: string | undefined } | { id: string; revision: number };

/** The quotations that owners are still writing, in one file. */
export class QuotationDraftStore implements QuotationDrafts {
  readonly #file: OwnerJsonFile<QuotationDraft[]>;
  readonly #now: () => number;
  /** Conversations of accounts that are being removed, or were. */
  readonly #closed = new Set<string | null>();

  /** Without a path the drafts live in memory only. */
  constructor({ path, now }: { path: string | undefined; now: () => number }) {
    this.#now = now;
    this.#file = new OwnerJsonFile({
      path,
      // Each as it was stored: one that a newer version wrote must not close the others away.
      parse: (value) => z.array(z.custom<QuotationDraft>(isRecord)).parse(value),
      unreadable: '报价草稿无法读取，请检查数据目录中的 config/quotation-drafts.json',
      unwritable: () => new DomainError('QUOTATION_DRAFT_WRITE', 503, '报价草稿保存失败，请检查数据目录权限'),
    });
  }

  load(): Promise<void> {
    return this.#file.load();
  }

  /** The newest first. */
  list(owner: string, conversationId?: string): readonly QuotationDraft[] {
    const drafts = this.#file.read(owner) ?? [];
    return drafts
      .filter((draft) => conversationId === undefined || draft.conversationId === conversationId)
      .toReversed();
  }

  get(owner: string, id: string): QuotationDraft {
    return foundIn(this.#file.read(owner) ?? [], id);
  }

  async save(owner: string, input: QuotationDraftInput, wanted: DraftToSave = {}): Promise<QuotationDraft> {
    const now = new Date(this.#now()).toISOString();
    const id = 'id' in wanted ? wanted.id : (wanted.createId ?? randomUUID());
    await this.#file.change(owner, (drafts = []) => {
      if (this.#closed.has(input.conversationId)) {
        throw new DomainError('ACCOUNT_REMOVING', 409, '所属账号正在删除，报价草稿不能再保存');
      }
      if (!('id' in wanted)) {
        // The answer to the first request was lost: the page goes on from what that one stored.
        if (drafts.some((draft) => draft.id === id)) return drafts;
        const draft = { ...input, id, revision: 1, quotationNumber: null, createdAt: now, updatedAt: now };
        return [...withRoomForOne(drafts), draft];
      }
      const { revision, createdAt, quotationNumber, quotedRevision } = foundIn(drafts, id);
      if (revision !== wanted.revision) {
        const message = '这份草稿已在其他窗口修改，请重新打开后再保存';
        throw new DomainError('QUOTATION_DRAFT_CONFLICT', 409, message);
      }
      const draft: QuotationDraft = {
        ...input,
        ...(quotationNumber !== undefined && { quotationNumber }),
        ...(quotedRevision !== undefined && { quotedRevision }),
        id,
        revision: revision + 1,
        createdAt,
        updatedAt: now,
      };
      return [...drafts.filter((other) => other.id !== id), draft];
    });
    return this.get(owner, id);
  }

  /** Leaves the draft as it is for the window that it is open in. */
  noteQuotation(owner: string, id: string, quotationNumber: string): Promise<void> {
    return this.#file.change(owner, (drafts = []) => {
      const quoted = foundIn(drafts, id);
      const { revision: quotedRevision } = quoted;
      return drafts.map((draft) =>
        draft === quoted ? { ...draft, quotationNumber, quotedRevision } : draft,
      );
    });
  }

  remove(owner: string, id: string): Promise<void> {
    return this.#file.change(owner, (drafts = []) => {
      const removed = foundIn(drafts, id);
      return drafts.filter((draft) => draft !== removed);
    });
  }

  beginConversationRemoval(conversations: readonly string[]): () => void {
    for (const id of conversations) this.#closed.add(id);
    return () => {
      for (const id of conversations) this.#closed.delete(id);
    };
  }

  async removeConversations(owner: string, conversations: readonly string[]): Promise<void> {
    const isGone = ({ conversationId }: QuotationDraft) =>
      conversationId !== null && conversations.includes(conversationId);
    if (!this.list(owner).some(isGone)) return;
    await this.#file.change(owner, (drafts = []) => drafts.filter((draft) => !isGone(draft)));
  }
}

/** The oldest whose quotation is made goes first; what is unfinished is never given up. */
function withRoomForOne(drafts: QuotationDraft[]): QuotationDraft[] {
  if (drafts.length < MOST_DRAFTS) return drafts;
  const oldest = drafts.find(isQuoted);
  if (oldest) return drafts.filter((draft) => draft !== oldest);
  const message = '最多保存 500 份报价草稿，请先删除不再需要的草稿';
  throw new DomainError('QUOTATION_DRAFT_LIMIT', 422, message);
}

function isRecord(value: unknown): boolean {
  return typeof value === 'object' && value !== null;
}

function foundIn(drafts: readonly QuotationDraft[], id: string): QuotationDraft {
  const draft = drafts.find((candidate) => candidate.id === id);
  if (draft) return draft;
  throw new DomainError('QUOTATION_DRAFT_NOT_FOUND', 404, '报价草稿不存在或无权访问');
}
