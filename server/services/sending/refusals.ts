import { DomainError } from '../../../shared/domain-error.ts';
import { unknownText } from '../../providers/send-outcome.ts';

/** Nothing was kept here. The details tell the page, which gives the text back to its writer. */
export function sendingPaused(): DomainError {
  return new DomainError('SEND_PAUSED', 503, '发送服务已暂停', { accepted: false });
}

/** The message may have left; only the user or the channel can tell. */
export function inDoubt(httpStatus = 409): DomainError {
  return new DomainError('SEND_UNKNOWN', httpStatus, unknownText);
}

export function notFound(): DomainError {
  return new DomainError('QUEUE_NOT_FOUND', 404, '未找到待处理消息');
}

/** The user took the message back before its turn came. */
export function withdrawn(): DomainError {
  return new DomainError('SEND_WITHDRAWN', 409, '消息已移除，没有发送');
}

/** What the user reads of a trade document that the customer doesn't have, or perhaps does: it leaves only from its own page. */
export function documentText(state: string): string {
  return state === 'failed' ? '单据发送失败，请在单据中重新发送' : '单据未确认送达，请在单据中核对后再发送';
}

/** What the user reads of a message whose attachment is not there any more. */
export const attachmentLost = '原附件未保留，请重新选择文件';
