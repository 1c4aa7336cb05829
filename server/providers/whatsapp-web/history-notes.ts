import { normalizeMessageContent, proto, type WAMessage } from 'baileys';
import type { Session } from './sessions.ts';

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
