import { QueryClientProvider } from '@tanstack/react-query';
import { LucideProvider } from 'lucide-react';
import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { queryClient } from './api/query-client.ts';
import { AppShell } from './shell/app-shell.tsx';
import { AppearanceProvider, applyStoredAppearance } from './shell/appearance.tsx';
import { ErrorBoundary } from './ui/error-boundary.tsx';
import { loadScreensAhead } from './ui/on-demand.tsx';
import './ui/tokens.css';
import './ui/ground.css';

const root = document.getElementById('root');
if (!root) throw new Error('The page has no element "root".');

applyStoredAppearance();

createRoot(root).render(
  <StrictMode>
    <LucideProvider size={16} strokeWidth={1.5} absoluteStrokeWidth>
      <QueryClientProvider client={queryClient}>
        <AppearanceProvider>
          <ErrorBoundary title="页面暂时无法显示" description="重新加载后继续，已保存的内容不受影响。">
            <AppShell />
          </ErrorBoundary>
        </AppearanceProvider>
      </QueryClientProvider>
    </LucideProvider>
  </StrictMode>,
);

// The first page comes first.
setTimeout(() => loadScreensAhead().catch(() => {}), 2000);
