import type { AiProfile } from '../../../shared/ai-models/ai-profile.ts';
import { Badge, type Tone } from '../../ui/badge.tsx';
import { Button } from '../../ui/button.tsx';
import { ListRow, RowText } from '../../ui/card.tsx';
import { LatinText } from '../../ui/latin-text.tsx';

const tests: Record<AiProfile['lastTestStatus'], { label: string; tone?: Tone }> = {
  success: { label: '连接已验证', tone: 'good' },
  failed: { label: '连接失败', tone: 'bad' },
  untested: { label: '尚未测试' },
};

interface ModelRowProps {
  model: AiProfile;
  isDefault: boolean;
  isTranslating: boolean;
  disabled: boolean;
  /** Takes up to 20 seconds. */
  isTesting: boolean;
  onEdit: () => void;
  onTest: () => void;
  onDelete: () => void;
}

export function ModelRow({
  model: { name, model, apiKeyMask, lastTestStatus },
  isDefault,
  isTranslating,
  disabled,
  isTesting,
  onEdit,
  onTest,
  onDelete,
}: ModelRowProps) {
  const { label, tone } = tests[lastTestStatus];
  return (
    <ListRow role="group" aria-label={name}>
      <RowText>
        <span className="row">
          <span className="strong clip" title={name}>
            {name}
          </span>
          {isDefault && <Badge>默认模型</Badge>}
          {isTranslating && <Badge>翻译</Badge>}
        </span>
        <span className="note clip">
          <LatinText text={`${model} · ${apiKeyMask ?? '未设置密钥'}`} />
        </span>
      </RowText>
      <Badge form="plain" tone={tone}>
        {label}
      </Badge>
      <Button size="small" disabled={disabled} busy={isTesting} onClick={onTest}>
        测试
      </Button>
      <Button size="small" kind="plain" disabled={disabled} onClick={onEdit}>
        编辑
      </Button>
      <Button size="small" kind="plain" disabled={disabled} onClick={onDelete}>
        删除
      </Button>
    </ListRow>
  );
}
