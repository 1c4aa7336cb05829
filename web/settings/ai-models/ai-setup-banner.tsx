import { Languages } from 'lucide-react';
import { AI_MODEL_REQUIRED } from '../../../shared/ai-models/model-presets.ts';
import { Button } from '../../ui/button.tsx';
import { Notice } from '../../ui/notice.tsx';
import { useModelReadiness } from './model-readiness.ts';

/** Invites a newcomer to set up a first model. */
export function AiSetupBanner() {
  const { showBanner, open, skip } = useModelReadiness();
  if (!showBanner) return null;
  return (
    <Notice
      icon={<Languages />}
      actions={
        <>
          <Button kind="primary" size="small" onClick={open}>
            配置免费模型
          </Button>
          <Button kind="plain" size="small" onClick={skip}>
            稍后配置
          </Button>
        </>
      }
    >
      <p role="status">{AI_MODEL_REQUIRED}</p>
    </Notice>
  );
}
