import type {
  ReceptionConversationState,
  ReceptionJob,
} from '../../../shared/reception/reception-records.ts';

/** What a chat says while a reply waits there for a person. */
export const toConfirm = '待人工确认发送；手机接管尚未通过真实渠道验证';

/**
 * What the chats say, with the replies that wait there. This is not stored with a chat: it comes and goes with the reply,
 * and no chat ever asks to confirm what isn't there.
 */
export function withReviewSigns<State extends ReceptionConversationState & { isWaiting?: boolean }>(
  states: readonly State[],
  jobs: readonly ReceptionJob[],
): State[] {
  const reviews = jobs.filter(({ status }) => status === 'review');
  const reasons = new Map(reviews.map(({ conversationId, reason }) => [conversationId, reason]));
  return states.map((state) => {
    const reason = reasons.get(state.conversationId);
    return reason && !state.paused ? { ...state, needsHuman: true, isWaiting: true, reason } : state;
  });
}
