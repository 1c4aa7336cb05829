import { type ReactNode, useState } from 'react';
import { PreservedView } from '../ui/preserved-view.tsx';
import { useShell } from './shell-context.ts';

/** Ties windows to the page that they were opened over: who follows a link out of one finds it there again. */
export function OverPage({ children }: { children: ReactNode }) {
  const { page } = useShell().route;
  const [home] = useState(page);
  return (
    <PreservedView name={`over-${home}`} active={page === home}>
      {children}
    </PreservedView>
  );
}
