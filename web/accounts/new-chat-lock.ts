import { formatLocalClock, formatLocalDay } from '../format/dates.ts';

/** When an account may write to new customers again, to the minute. */
export const lockEnd = (until: string) => `${formatLocalDay(until)} ${formatLocalClock(until)}`;

export const lockNote = (until: string) =>
  `WhatsApp 暂时限制此账号联系新客户，${lockEnd(until)} 解除；回复来信不受影响`;
