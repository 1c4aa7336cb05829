import { randomUUID } from 'node:crypto';
import { DomainError } from '../../../shared/domain-error.ts';
import { validBusinessDate } from '../../../shared/reception/business-records.ts';
import {
  type ReceptionInput,
  type ReceptionSettings,
  receptionInputSchema,
} from '../../../shared/reception/settings-schema.ts';
import type { RefusalCode } from '../../../shared/refusal-code.ts';
import { fitsTextColumn } from '../../../shared/settings/workbench-settings.ts';
import type { ReceptionCore } from './core.ts';

/** Replies that were made under the old settings are called off, also when the new ones are refused late. */
export async function saveReceptionSettings(
  core: ReceptionCore,
  owner: string,
  given: unknown,
): Promise<ReceptionSettings> {
  const input = receptionInputSchema.parse(given);
  checkInput(input);
  core.fences.fenceOwner(owner);
  return core.chains.run(`owner:${owner}`, async () => {
    await checkAccounts(core, owner, input);
    if (input.enabled) {
      await checkReadiness(core, owner, input);
      await core.needs.stopAutoChat(owner);
    }
    const before = await core.store.settings(owner);
    const enabledAt = before.enabled ? before.enabledAt : core.store.now();
    const settings = { ...input, revision: randomUUID(), enabledAt: input.enabled ? enabledAt : null };
    await core.store.saveSettings(owner, settings);
    await core.giveUpAll(owner, '接待设置已更新，旧回复已取消');
    for (const accountId of new Set([...before.accountIds, ...settings.accountIds])) {
      core.needs.publish('reception.changed', accountId, {});
    }
    return settings;
  });
}

const refusal = (code: RefusalCode, message: string) => new DomainError(code, 422, message);

function checkInput(input: ReceptionInput): void {
  const { publicFacts, authorizations } = input;
  if (!fitsTextColumn(input)) {
    throw refusal('RECEPTION_SETTINGS_SIZE', '接待资料与授权内容过多，请精简至 60KB 以内');
  }
  if (input.maxWaitSeconds < input.debounceSeconds)
    throw refusal('RECEPTION_WINDOW', '最大等待须不少于合并窗口');
  const isDated = ({ validFrom, validUntil }: { validFrom: string; validUntil: string }) =>
    validBusinessDate(validFrom) && validBusinessDate(validUntil) && validFrom <= validUntil;
  if (![...publicFacts, ...authorizations].every(isDated)) {
    throw refusal('RECEPTION_VALIDITY', '资料或授权的有效日期不正确');
  }
  if ([publicFacts, authorizations].some((list) => new Set(list.map(({ id }) => id)).size < list.length)) {
    throw refusal('RECEPTION_DUPLICATE_ID', '资料或授权标识重复，请分别保存不同记录');
  }
  if (authorizations.some(({ quantityMin, quantityMax }) => quantityMin > quantityMax)) {
    throw refusal('RECEPTION_AUTHORIZATION', '授权数量范围不正确');
  }
}

async function checkAccounts(
  { needs }: ReceptionCore,
  owner: string,
  { accountIds }: ReceptionInput,
): Promise<void> {
  const own = new Set((await needs.repository.listAccounts(owner)).map(({ id }) => id));
  if (!accountIds.every((id) => own.has(id))) {
    throw new DomainError('ACCOUNT_NOT_FOUND', 404, '所选账号不存在');
  }
}

/** What has to be there before the first customer is answered. */
async function checkReadiness(
  { needs }: ReceptionCore,
  owner: string,
  { providerId, accountIds, companyInfo }: ReceptionInput,
): Promise<void> {
  const profile = providerId ? await needs.repository.getAiProfile(owner, providerId) : null;
  if (profile?.kind !== 'openai' || !profile.baseUrl || !profile.apiKeyCipher) {
    throw refusal('RECEPTION_MODEL_REQUIRED', '请先选择已配置的 AI 模型');
  }
  if (accountIds.length === 0) throw refusal('RECEPTION_ACCOUNT_REQUIRED', '请至少选择一个接待账号');
  const { identity } = await needs.workbench.getSettings(owner);
  if (!identity.company.trim() && !companyInfo) {
    throw refusal('RECEPTION_COMPANY_REQUIRED', '请填写公司业务资料或接待说明');
  }
}
