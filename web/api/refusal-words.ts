import { modelRefusalText } from '../../shared/ai-models/model-refusal.ts';

/** What the user reads for refusals whose own text is English, by their code. */
export const wordsOfCodes = {
  ACCOUNT_CONVERSATION_MISMATCH: '这条会话不属于所选账号，请重新打开会话',
  ACCOUNT_MISMATCH: '这条会话不属于所选账号，请重新打开会话',
  ACCOUNT_NOT_CONNECTED: '账号未连接，请先连接账号',
  ACCOUNT_PROVIDER_MISMATCH: '只有官方账号需要 Meta 配置',
  CONNECTION_CANCELLED: '连接已取消',
  CRM_AUTH_NOT_CONFIGURED: '此服务器还没有配置登录，请联系管理员',
  CRM_AUTH_REQUIRED: '尚未登录，或登录已失效。请先登录 CRM，再回到本页',
  DEMO_PROVIDER_DISABLED: '演示通道未启用',
  FOLLOWUP_NOT_FOUND: '这条跟进建议已不存在，请刷新',
  INVALID_META_RECIPIENT: '客户的号码无效，官方通道无法发送',
  INVALID_REQUEST: '填写的内容不符合要求，请检查后重试',
  MESSAGE_NOT_REVOCABLE: '只能撤回已发出的消息',
  META_APP_EXISTS: '这个 App ID 已有配置',
  META_CREDENTIAL_INVALID: 'Meta 不接受访问令牌，请检查令牌是否过期、权限是否齐全',
  META_GRAPH_UNAVAILABLE: 'Meta 未能完成请求，请检查网络和配置后重试',
  META_MEDIA_REJECTED: 'Meta 不接受这个附件，请检查文件类型和大小',
  META_NOT_CONFIGURED: '请先填写此账号的 Meta 配置',
  META_PHONE_NUMBER_IN_USE: '这个 Phone Number ID 已用于另一个账号',
  META_PHONE_NUMBER_MISMATCH: 'Meta 没有确认这个 Phone Number ID，请核对',
  META_SEND_REJECTED: 'Meta 拒绝了这条消息，客户没有收到',
  META_SEND_UNCERTAIN: '发送状态未确认，请人工核对',
  META_WABA_MISMATCH: 'Phone Number ID 不属于所填的 WABA',
  PHONE_ACTIVE_ON_OTHER_ACCOUNT: '这个号码正由另一个账号使用，请先停用那个账号',
  RISK_NOT_ACCEPTED: '请先确认非官方通道的风险',
  TEMPLATE_PROVIDER_UNSUPPORTED: '只有官方账号可以发送模板消息',
  TEMPLATE_REQUIRED: '客户超过 24 小时没有来信，官方通道现在只能发送已审核模板',
  UNOFFICIAL_PROVIDER_DISABLED: '这里只允许使用官方通道，WhatsApp Web 已停用',
};

/** Stored failures and a few answers carry no code: they are known by their text. The first that fits counts. */
const wordsOfTexts: [text: RegExp, words: string | ((text: string, status: string) => string)][] = [
  [/AI request failed \((\d+)\)/, (_, status) => modelRefusalText(Number(status))],
  [/AI request failed/, '无法连接模型服务，请检查地址、网络与代理设置'],
  [/AI request timed out/, '模型服务没有及时回答，请重试'],
  [/AI response did not contain message content/, '模型没有返回可用内容'],
  [/AI (Base URL|API Key) is not configured/, '模型的地址或密钥尚未填写'],
  [/^Invalid E\.164 phone number$/, '请填写带国家区号的完整号码'],
  [/^Phone number is not registered on WhatsApp$/, '这个号码没有注册 WhatsApp，请核对国家区号和号码'],
  [/^Account is not connected$/, wordsOfCodes.ACCOUNT_NOT_CONNECTED],
  [/^WhatsApp logged out this linked device$/, 'WhatsApp 已退出这台设备，请重新关联'],
  [/^This WhatsApp number is .* account “(.+)”;.*/, '这个号码正由账号“$1”使用，请先停用那个账号'],
  [/^Meta Phone Number ID validation mismatch$/, wordsOfCodes.META_PHONE_NUMBER_MISMATCH],
  [/^Meta Phone Number ID does not belong .*/, wordsOfCodes.META_WABA_MISMATCH],
  [/^Meta .* validation failed \(HTTP 40[13]\)$/, wordsOfCodes.META_CREDENTIAL_INVALID],
  [/^Meta .* validation (request )?failed.*/, wordsOfCodes.META_GRAPH_UNAVAILABLE],
];

/** A failure as the user reads it, from a text that may be English. One that nobody knows stays as it is. */
export function failureWords(text: string): string {
  const known = wordsOfTexts.find(([pattern]) => pattern.test(text));
  // The two forms of words are two signatures of `replace`.
  return known ? text.replace(known[0], known[1] as string) : text;
}

/** The words of a refused request; nothing when it came without any for people. */
export function refusalWords(refusal: { error?: string; code?: string } | null): string | undefined {
  const { error = '', code = '' } = refusal ?? {};
  const words = failureWords(error);
  const isForPeople = /\p{Script=Han}/u.test(words);
  return isForPeople ? words : (wordsOfCodes as Record<string, string | undefined>)[code];
}
