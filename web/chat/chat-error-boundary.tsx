import type { ReactNode } from 'react';
import { ErrorBoundary } from '../ui/error-boundary.tsx';

/** Draws the chat anew after a fault in it. Unsent texts and files live outside of it and are still there. */
export function ChatErrorBoundary({ children }: { children: ReactNode }) {
  return (
    <ErrorBoundary
      title="聊天暂时无法显示"
      description="刷新后重新加载，聊天记录会保留。"
      onError={() => console.error('[workbench] workspace_render_failed')}
    >
      {children}
    </ErrorBoundary>
  );
}
