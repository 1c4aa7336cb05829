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
