import type { RequirementRecord } from '../../../../shared/crm/requirement-state.ts';
import { correctionOpening } from '../../../../shared/messages/correction.ts';
import { isWritten } from '../../../../shared/messages/own-words.ts';
import { canonicalReceptionUnit, type ReceptionUnit } from '../../../../shared/reception/business-records.ts';
import { withoutModels } from '../../../../shared/text.ts';
import type { Message } from '../../../../shared/types.ts';
import type { ReceptionRepository } from '../../../db/reception/reception-repository.ts';
import { receptionSafeText } from '../../ai-models/text-safety.ts';
import { type Amount, amountsIn, isCorrected, modelTokens } from '../../commercial-claims/amounts.ts';

interface LedgerNeeds {
  store: Pick<ReceptionRepository, 'storedMessageCount' | 'newestSummaries'>;
  requirements: {
    requirementsOf(
      owner: string,
      place: { customerId: string; accountId: string; conversationId: string },
    ): Promise<RequirementRecord | null>;
  };
}

interface LedgerPlace {
  owner: string;
  accountId: string;
  conversationId: string;
  /** None while the contact is no customer. */
  customerId: string | null | undefined;
  /** The message of the reply itself, which counts for nothing here. */
  ownClientMessageId: string;
}

/** Where each quantity and requirement comes from. Summaries are hints: only what a person has confirmed counts. */
export async function receptionContextLedger(
  { store, requirements }: LedgerNeeds,
  { owner, accountId, conversationId, customerId, ownClientMessageId }: LedgerPlace,
  messages: readonly Message[],
) {
  const place = { accountId, conversationId };
  const record = customerId ? await requirements.requirementsOf(owner, { ...place, customerId }) : null;
  const confirmations = confirmedRevisions(record);
  const summaries = await store.newestSummaries(owner, conversationId);
  const storedMessageCount = await store.storedMessageCount(owner, place, ownClientMessageId);
  return {
    confirmed: Object.fromEntries(
      confirmations.map(({ field, value }) => [field, receptionSafeText(value)]),
    ) as Record<string, string>,
    confirmations: confirmations.map(({ id, field, value, source, createdAt }) => ({
      field,
      value: receptionSafeText(value),
      sourceId: source.messageId ?? id,
      at: createdAt,
      authority: 'human-confirmed-requirement',
    })),
    requirementVersion: record?.version ?? 0,
    summaries: summaries.map((block) => ({
      id: block.id,
      text: receptionSafeText(block.summary),
      through: block.up_to_occurred_at,
      sourceMessageId: block.up_to_message_id,
      authority: 'summary-only',
    })),
    sources: messages.map((message) => ({
      id: message.id,
      at: message.occurredAt,
      receivedAt: message.createdAt,
      origin: message.imported ? 'imported' : speakerOf(message),
      type: message.messageType,
      text: receptionSafeText(message.body),
    })),
    requiredQuantity: confirmedQuantity(confirmations, messages) ?? requiredQuantity(messages),
    history: {
      complete: false,
      storedMessageCount,
      includedMessageCount: messages.length,
      truncated: storedMessageCount > messages.length,
      note: '仅包含本机已保存记录；不能证明平台完整历史。较早摘要不得作为商业授权。',
    },
    openQuestions: (record?.candidates ?? [])
      .filter(({ status }) => status === 'pending')
      .map(({ field, value, source, id, createdAt, stale }) => ({
        field,
        value: receptionSafeText(value),
        sourceId: source.messageId ?? id,
        at: createdAt,
        stale,
      })),
  };
}

export function speakerOf({ direction }: Pick<Message, 'direction'>): 'customer' | 'agent' {
  return direction === 'inbound' ? 'customer' : 'agent';
}

/** Without those whose message is gone. */
function confirmedRevisions(record: RequirementRecord | null) {
  return (record?.history ?? []).filter(
    ({ action, source }) =>
      (action === 'manual' || action === 'confirm') &&
      !(source.messageId && record?.sourceStatus[source.messageId]),
  );
}

interface Quantity {
  value: number;
  unit: ReceptionUnit;
}

function quantitiesIn(text: string): Amount[] {
  return amountsIn(text).filter(({ kind }) => kind === 'quantity' || kind === 'measure');
}

/** What the customer said last. Two quantities in one message leave it open, and so does one that reads in two ways. */
export function requiredQuantity(
  messages: readonly Pick<Message, 'direction' | 'messageType' | 'body'>[],
): Quantity | undefined {
  let required: Quantity | undefined;
  for (const message of messages) {
    const { direction, body } = message;
    if (direction !== 'inbound' || !isWritten(message)) continue;
    // "300 DS-16 sets" are 300 of them.
    const text = withoutModels(body, modelTokens(body));
    const named = quantitiesIn(text).filter((amount) => !isCorrected(text, amount));
    // A bare "50" that replaces "500 boxes" leaves it open, too.
    const isOpen = named.length > 1 || (named.length === 0 && body.startsWith(correctionOpening));
    if (isOpen) required = undefined;
    else if (named.length === 1) required = quantityOf(named[0]);
  }
  return required;
}

/** Pieces are whole: "2.500 pcs" are thousands. "2.500 kg" may be two and a half, and nobody guesses. */
function quantityOf(amount: Amount | undefined): Quantity | undefined {
  const unit = canonicalReceptionUnit(amount?.unit ?? '');
  const [value] =
    amount?.readings.find(([least, most]) => Number.isInteger(least) && least === most && least > 0) ?? [];
  const isClear = amount?.kind === 'quantity' || !amount?.digits.includes('.');
  return unit && value && isClear ? { value, unit } : undefined;
}

/** What a person has confirmed since the customer's last words. */
function confirmedQuantity(
  confirmations: ReturnType<typeof confirmedRevisions>,
  messages: readonly Message[],
): Quantity | undefined {
  const confirmed = confirmations.findLast(({ field }) => field === 'quantity');
  const lastWords = messages.findLast((message) => message.direction === 'inbound' && isWritten(message));
  if (!confirmed || (lastWords && Date.parse(confirmed.createdAt) < Date.parse(lastWords.createdAt))) {
    return undefined;
  }
  return quantityOf(quantitiesIn(confirmed.value ?? '')[0]);
}
