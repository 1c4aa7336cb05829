import type { ReceptionInput } from '../../../shared/reception/settings-schema.ts';
import { AmountInput } from '../../ui/amount-input.tsx';
import { Check } from '../../ui/check.tsx';
import { Field, Fields } from '../../ui/field.tsx';
import { Fold } from '../../ui/fold.tsx';
import { Select } from '../../ui/select.tsx';
import type { ReceptionFields } from './reception-form.ts';

const languages: Record<ReceptionInput['language'], string> = {
  auto: '跟随客户',
  en: '英语',
  'zh-CN': '中文',
  es: '西班牙语',
  pt: '葡萄牙语',
  fr: '法语',
  de: '德语',
  ru: '俄语',
  ar: '阿拉伯语',
  ja: '日语',
  ko: '韩语',
};

const numbers = {
  debounceSeconds: '合并连续来信（秒）',
  maxWaitSeconds: '最长合并等待（秒）',
  dailyLimit: '每日最多自动回复（条）',
} as const;

const hints = {
  debounceSeconds: '2 至 15 秒',
  maxWaitSeconds: '不少于合并时间，最多 120 秒',
  dailyLimit: '',
};

export function ReplyRulesForm({ data, edit, errorOf }: ReceptionFields) {
  return (
    <Fold title="回复规则">
      <div className="stack">
        <Fields size="wide">
          <Field label="回复语言">
            <Select
              value={data.language}
              onChange={({ target }) => edit({ language: target.value as ReceptionInput['language'] })}
            >
              {Object.entries(languages).map(([language, name]) => (
                <option key={language} value={language}>
                  {name}
                </option>
              ))}
            </Select>
          </Field>
          <Field label="发送方式">
            <Select
              value={data.deliveryMode}
              onChange={({ target }) =>
                edit({ deliveryMode: target.value as ReceptionInput['deliveryMode'] })
              }
            >
              <option value="review">生成回复，由业务员确认发送</option>
              <option value="automatic">模拟渠道自动发送；真实渠道仍须确认</option>
            </Select>
          </Field>
        </Fields>
        <Fields size="wide">
          {(Object.keys(numbers) as (keyof typeof numbers)[]).map((name) => (
            <Field key={name} label={numbers[name]} hint={hints[name]} error={errorOf(name)}>
              <AmountInput
                whole
                name={name}
                value={data[name]}
                onChange={(value) => edit({ [name]: value })}
              />
            </Field>
          ))}
        </Fields>
        <div>
          <Check
            checked={data.allowQuotedPrices}
            onChange={({ target }) => edit({ allowQuotedPrices: target.checked })}
          >
            允许按业务授权报价（仍核对产品、数量、单位、币种及有效期）
          </Check>
        </div>
      </div>
    </Fold>
  );
}
