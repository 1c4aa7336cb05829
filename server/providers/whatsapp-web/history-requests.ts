import { randomUUID } from 'node:crypto';
import { normalizeMessageContent, proto, type WAMessage } from 'baileys';
import { DomainError } from '../../../shared/domain-error.ts';
import type { HistoryPhoneRequest } from '../../../shared/history/history-records.ts';
import { requireAddress } from '../send-once.ts';
import type { WhatsAppSocket } from './library.ts';
import { addressesOf } from './outgoing-addresses.ts';
import type { Session } from './sessions.ts';

const FIRST_CHECK_MS = 30_000;
const SAME_CHAT_PAUSE_MS = 30_000;
const EARLIER_MESSAGES = 50;
/** Phones answer within seconds, or not at all. */
const ANSWER_LIMIT_MS = 30_000;

export interface HistoryRequested {
  requested: true;
  message: string;
}

/** Once the account is online: when its phone has handed over nothing by itself, the phone is asked, once. */
export function scheduleFirstRequest(session: Session): void {
  session.startTimer('historyCheck', FIRST_CHECK_MS, () => {
    // The user can still ask.
    void requestIfEmpty(session).catch(() => {});
  });
}

async function requestIfEmpty(session: Session): Promise<void> {
  if (session.isOffline || !session.isConnected) return;
  const summary = await session.needs.history.status(session.id);
  if (summary && (summary.cancelled || summary.messages > 0 || summary.phoneRequest)) return;
  await requestInitialHistory(session);
}

/** Asks the phone for the whole history of the account; it may ask its user first. */
export async function requestInitialHistory(session: Session): Promise<HistoryRequested> {
  const socket = requireOnline(session, '请先连接该 WhatsApp 账号');
  const request = newRequest(session, { kind: 'initial' });
  await submit(session, request, '无法提交历史恢复请求', () =>
    socket.sendPeerDataOperationMessage({
      peerDataOperationRequestType: proto.Message.PeerDataOperationRequestType.FULL_HISTORY_SYNC_ON_DEMAND,
      fullHistorySyncOnDemandRequest: {
        requestMetadata: { requestId: request.id },
        historySyncConfig: {
          storageQuotaMb: 10_240,
          inlineInitialPayloadInE2EeMsg: true,
          onDemandReady: true,
          supportRecentSyncChunkMessageCountTuning: true,
        },
      },
    }),
  ).catch((error) => {
    throw refusal(error, '无法提交历史恢复请求，请检查手机和电脑的网络');
  });
  const message = '已请求手机恢复账号历史，请查看手机是否有共享历史确认；正在等待返回';
  return { requested: true, message };
}

/** Asks the phone for the messages before the oldest one that is stored. */
export async function requestEarlierHistory(
  session: Session,
  conversationId: string,
): Promise<HistoryRequested> {
  const { repository } = session.needs;
  const socket = requireOnline(session, '请先连接该 WhatsApp 账号，再从手机同步');
  const conversation = await repository.conversationOfAnyOwner(conversationId);
  if (conversation?.accountId !== session.id) {
    throw new DomainError('CONVERSATION_NOT_FOUND', 404, '会话不存在');
  }
  const oldest = await repository.oldestWhatsAppMessage(conversationId);
  if (!oldest) {
    const text = '正在等待 WhatsApp 下发这条会话的首批记录；收到后才能继续请求更早消息';
    throw new DomainError('HISTORY_ANCHOR_MISSING', 409, text);
  }
  await requireAddress(repository, conversation);
  const now = session.shared.clock.now();
  if (now - (session.historyRequests.get(conversationId) ?? 0) < SAME_CHAT_PAUSE_MS) {
    throw new DomainError('HISTORY_REQUEST_PENDING', 409, '已向手机请求，请等待记录返回后再试');
  }
  session.historyRequests.set(conversationId, now);
  const request = newRequest(session, { kind: 'earlier', conversationId });
  const transportIds: string[] = [];
  const ask = async ({ chat, time }: Wording) => {
    const key = { remoteJid: chat, id: oldest.id, fromMe: oldest.fromMe };
    const transportId = await socket.fetchMessageHistory(EARLIER_MESSAGES, key, time);
    const earlierTransportIds = [...transportIds];
    transportIds.push(transportId);
    return { transportId, earlierTransportIds };
  };
  let others: Wording[] = [];
  await submit(session, request, '请求发送失败，请检查手机和电脑的连接', async () => {
    const addresses = await addressesOf(session, socket, conversation.providerConversationId);
    const [first, ...rest] = wordingsFor(addresses, oldest.timestamp);
    others = rest;
    return (await ask(first)).transportId;
  }).catch((error) => {
    session.historyRequests.delete(conversationId);
    throw refusal(error, '未能向手机请求更早消息，请检查手机和电脑的连接后重试');
  });
  for (const [index, wording] of others.entries()) {
    const askOtherwise = async () => {
      if (session.onlineSocket !== socket || !(await isWaiting(session, request))) return;
      await session.needs.history.requestUpdate(session.id, request.id, await ask(wording));
    };
    session.shared.clock.after((index + 1) * ANSWER_LIMIT_MS, () =>
      session.run('history.request', askOtherwise),
    );
  }
  return { requested: true, message: '请求已发出，等待手机返回记录；这还不是同步成功' };
}

/** What a request for earlier messages names: the chat, and when its oldest known message was written. */
interface Wording {
  chat: string;
  time: number;
}

/**
 * Phones say nothing to a request that they don't understand. Most want the time in seconds, against the name of the field,
 * and the address at which the chat is now.
 */
function wordingsFor(addresses: [string, ...string[]], ms: number): [Wording, ...Wording[]] {
  const [first, ...others] = addresses;
  const seconds = Math.floor(ms / 1000);
  return [
    { chat: first, time: seconds },
    ...others.map((chat) => ({ chat, time: seconds })),
    { chat: others.at(-1) ?? first, time: ms },
  ];
}

async function isWaiting({ id, needs }: Session, request: HistoryPhoneRequest): Promise<boolean> {
  const { phoneRequests = [] } = (await needs.history.status(id)) ?? {};
  return phoneRequests.some((other) => other.id === request.id && other.status === 'waiting');
}

function newRequest(
  session: Session,
  target: Pick<HistoryPhoneRequest, 'kind' | 'conversationId'>,
): HistoryPhoneRequest {
  const startedAt = new Date(session.shared.clock.now()).toISOString();
  return { id: randomUUID(), ...target, startedAt, status: 'submitting' };
}

/** Notes the request, sends it, and notes whether it is on its way. */
async function submit(
  session: Session,
  request: HistoryPhoneRequest,
  failure: string,
  send: () => Promise<string | undefined>,
): Promise<void> {
  const { history } = session.needs;
  await history.request(session.id, request);
  // What an earlier request brought may belong to this one.
  session.staleHistory.clear();
  try {
    const transportId = await send();
    if (!transportId) throw new Error('The request was not submitted');
    await history.requestUpdate(session.id, request.id, { status: 'waiting', transportId });
  } catch (error) {
    await history.requestUpdate(session.id, request.id, { status: 'failed', message: failure });
    throw error;
  }
}

function refusal(error: unknown, text: string): DomainError {
  return error instanceof DomainError ? error : new DomainError('HISTORY_REQUEST_FAILED', 502, text);
}

function requireOnline({ onlineSocket }: Session, refusalText: string): WhatsAppSocket {
  if (onlineSocket) return onlineSocket;
  throw new DomainError('HISTORY_ACCOUNT_OFFLINE', 409, refusalText);
}

const { PEER_DATA_OPERATION_REQUEST_RESPONSE_MESSAGE } = proto.Message.ProtocolMessage.Type;

/** What the phone answers to a request for its whole history, by code. */
const answers = [
  '手机已接受恢复请求，正在等待历史数据',
  '手机确认已超时，请重新请求并在手机上确认',
  '手机未同意共享历史，请在手机确认后重试',
  '手机返回恢复错误，可重试或重新关联',
  '此手机账号不支持主动恢复全部历史，请使用桌面身份重新关联',
  '手机托管设备未连接',
  '手机未提供可用的登录时间，需重新关联',
];

/** Notes the phone's answer, if the message is one. */
export async function noteHistoryAnswer(session: Session, { key, message }: WAMessage): Promise<void> {
  const protocol = normalizeMessageContent(message ?? undefined)?.protocolMessage;
  if (!key.fromMe || protocol?.type !== PEER_DATA_OPERATION_REQUEST_RESPONSE_MESSAGE) return;
  const { history } = session.needs;
  const request = (await history.status(session.id))?.phoneRequest;
  const results = protocol.peerDataOperationRequestResponseMessage?.peerDataOperationResult ?? [];
  for (const { fullHistorySyncOnDemandRequestResponse: answer } of results) {
    const responseCode = answer?.responseCode;
    const isAnswer = request?.kind === 'initial' && answer?.requestMetadata?.requestId === request.id;
    if (!isAnswer || typeof responseCode !== 'number') continue;
    await history.requestUpdate(session.id, request.id, {
      status: responseCode === 0 ? 'accepted' : 'failed',
      responseCode,
      message: answers[responseCode] ?? '手机返回未知恢复状态，请重新关联',
    });
  }
}
