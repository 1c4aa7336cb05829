import { LucideProvider } from 'lucide-react';
import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import './ui/tokens.css';
import './ui/ground.css';

const root = document.getElementById('root');
if (!root) throw new Error('The page has no element "root".');

createRoot(root).render(
  <StrictMode>
    <LucideProvider size={16} strokeWidth={1.5} absoluteStrokeWidth>
      <main className="stack" style={{ padding: 'var(--space-8)' }}>
        <h1 className="page-title">Quorvel</h1>
        <p className="soft">工作台的页面还在搭建，这里暂时没有可用的功能。</p>
      </main>
    </LucideProvider>
  </StrictMode>,
);
