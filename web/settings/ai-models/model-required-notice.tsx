import { AI_MODEL_REQUIRED } from '../../../shared/ai-models/model-presets.ts';
import { Button } from '../../ui/button.tsx';
import { StatusLine } from '../../ui/notes.tsx';
import { useModelReadiness } from './model-readiness.ts';

/** Takes no room once there is a model. */
export function ModelRequiredNotice({ onConfigure }: { onConfigure?: () => void }) {
  const { ready, loaded, open } = useModelReadiness();
  if (!loaded || ready) return null;
  return (
    <div className="spread">
      <StatusLine tone="attention">{AI_MODEL_REQUIRED}</StatusLine>
      <Button size="small" onClick={onConfigure ?? open}>
        配置免费模型
      </Button>
    </div>
  );
}
