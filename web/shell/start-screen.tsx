import { TriangleAlert } from 'lucide-react';
import { webBasePath } from '../../shared/web-paths.ts';
import { Button } from '../ui/button.tsx';
import { StatusLine } from '../ui/notes.tsx';
import { Notice } from '../ui/notice.tsx';
import styles from './app-shell.module.css';
import { useShell } from './shell-context.ts';
import type { StartState } from './use-start-gate.ts';

interface StartProps {
  state: StartState;
  onRetry: () => void;
  /** What the start waits for, when that takes its time. */
  delay: string | undefined;
  /** That the user has to log in first. */
  loginRefusal: string | undefined;
}

/** Stands in the empty window until the API server answers. */
export function StartScreen({ state, delay, loginRefusal, onRetry }: StartProps) {
  const { openSettings } = useShell();
  const hasFailed = state === 'failed' || loginRefusal !== undefined;
  return (
    <main className={styles.start} aria-live="polite">
      <img src={`${webBasePath}/logo.png`} alt="Quorvel" width={72} height={72} />
      <StatusLine busy={!hasFailed}>
        {loginRefusal ?? (hasFailed ? '启动失败' : (delay ?? '正在启动服务'))}
      </StatusLine>
      {hasFailed && (
        <div className="row">
          <Button kind="primary" onClick={onRetry}>
            重试
          </Button>
          <Button onClick={() => openSettings('diagnostics')}>查看诊断</Button>
        </div>
      )}
    </main>
  );
}

/** Above the settings, which can be read before the server answers. */
export function StartNotice({ loginRefusal, onRetry }: Pick<StartProps, 'loginRefusal' | 'onRetry'>) {
  const { openPage } = useShell();
  function retry() {
    openPage('chat');
    onRetry();
  }
  return (
    <Notice
      tone="attention"
      icon={<TriangleAlert />}
      actions={
        <Button size="small" onClick={retry}>
          重试启动
        </Button>
      }
    >
      {loginRefusal ?? '服务尚未就绪'}
    </Notice>
  );
}
