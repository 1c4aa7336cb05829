import { type ReactNode, type UIEvent, useContext, useLayoutEffect, useRef, useState } from 'react';
import { PageQueries } from '../api/page-queries.tsx';
import { PageActiveContext } from './page-active.ts';

interface PreservedViewProps {
  active: boolean;
  name: string;
  children: ReactNode;
}

/** Keeps a page as it was left, with what was typed and how far it was scrolled, while another is shown. */
export function PreservedView({ active, name, children }: PreservedViewProps) {
  const isShown = useContext(PageActiveContext) && active;
  const [wasShown, setWasShown] = useState(active);
  const root = useRef<HTMLDivElement>(null);
  const scrolled = useRef(new Map<Element, { top: number; left: number }>());

  if (active && !wasShown) setWasShown(true);

  // What is hidden forgets how far it was scrolled.
  useLayoutEffect(() => {
    if (!isShown) return;
    for (const [element, position] of scrolled.current) {
      element.scrollTo({ ...position, behavior: 'instant' });
    }
  }, [isShown]);

  function remember({ target }: UIEvent) {
    if (!isShown || !(target instanceof Element) || !target.checkVisibility()) return;
    const positions = scrolled.current;
    // Each chat has a list of its own, and what is remembered keeps all of it in memory.
    if (!positions.has(target)) {
      for (const known of positions.keys()) if (!known.isConnected) positions.delete(known);
    }
    positions.set(target, { top: target.scrollTop, left: target.scrollLeft });
  }

  if (!wasShown) return null;
  return (
    <PageActiveContext value={isShown}>
      <div
        ref={root}
        hidden={!active}
        style={{ display: 'contents' }}
        data-preserved-view={name}
        onScrollCapture={remember}
      >
        <PageQueries>{children}</PageQueries>
      </div>
    </PageActiveContext>
  );
}
