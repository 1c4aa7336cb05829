import { type ModelPreset, modelPresets, paidModelPresets } from '../../../shared/ai-models/model-presets.ts';
import { Badge } from '../../ui/badge.tsx';
import { ExternalLink } from '../../ui/button.tsx';
import { Check, Choices } from '../../ui/check.tsx';

const FIELD = 'model-preset';

/** Stands for a service that the list lacks. */
export const CUSTOM_PRESET = 'custom';

const groups = [
  { label: '免费模型', presets: modelPresets, link: '去注册获取 Key ↗' },
  { label: '付费模型', presets: paidModelPresets, link: '前往官网获取 Key ↗' },
];

interface PresetChoiceProps {
  value: string;
  onChange: (id: string) => void;
}

export function PresetChoice({ value, onChange }: PresetChoiceProps) {
  return (
    <>
      {groups.map(({ label, presets, link }) => (
        <div key={label} className="stack" data-gap="tight">
          <h3 className="heading">{label}</h3>
          <Choices
            label={label}
            name={FIELD}
            size="wide"
            value={value}
            onChange={onChange}
            options={presets.map((preset) => option(preset, link))}
          />
          {presets === paidModelPresets && <p className="note">参考价格，实际费用以服务商当前定价为准。</p>}
        </div>
      ))}
      <div className="stack" data-gap="tight">
        <Check
          type="radio"
          name={FIELD}
          checked={value === CUSTOM_PRESET}
          onChange={() => onChange(CUSTOM_PRESET)}
        >
          自定义 · 使用其他 OpenAI 兼容服务
        </Check>
        <p className="note">
          额度与模型可用性以服务商当前政策为准；如提示模型不存在，请核对控制台并修改模型名。
        </p>
      </div>
    </>
  );
}

function option({ id, name, recommended, quota, register }: ModelPreset, link: string) {
  return {
    value: id,
    label: (
      <span className="spread">
        {name}
        {recommended && <Badge tone="good">推荐</Badge>}
      </span>
    ),
    note: (
      <span className="spread">
        {quota}
        <ExternalLink href={register}>{link}</ExternalLink>
      </span>
    ),
  };
}
