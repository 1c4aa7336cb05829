import { TextButton } from '../../ui/button.tsx';
import { useModelReadiness } from './model-readiness.ts';

/** Stands beside what a model could not do. */
export function ModelSettingsButton() {
  const { ready, open } = useModelReadiness();
  return <TextButton onClick={open}>{ready ? '模型管理' : '配置免费模型'}</TextButton>;
}
