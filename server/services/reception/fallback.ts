import type { ReceptionSettings } from '../../../shared/reception/settings-schema.ts';
import type { ReceptionContext } from './decision/context.ts';
import { receptionAcknowledgement } from './decision/customer-texts.ts';
import type { ReceptionDecision } from './decision/model-decision.ts';

/** Owners who try reception out on themselves put this into the company's information. */
export const isTest = ({ companyInfo }: ReceptionSettings) =>
  companyInfo.includes('【AI 自动回复测试专用资料】');

/** What goes out in place of a reply that is in doubt: the customer is never left without a word. */
export function fallback(
  { language }: ReceptionContext,
  settings: ReceptionSettings,
  reason: string,
): ReceptionDecision {
  return {
    action: 'handoff',
    reply: receptionAcknowledgement(language, isTest(settings)),
    summary: `客户最新请求待业务员处理；${reason}`,
    reason,
    sources: [],
    needsHuman: true,
  };
}
