import { Tabs } from '@base-ui/react/tabs';
import { createContext, type ReactNode, useContext, useState } from 'react';
import { createPortal } from 'react-dom';
import { PageActiveContext } from './page-active.ts';
import styles from './page-views.module.css';
import { PreservedView } from './preserved-view.tsx';
import tabStyles from './tabs.module.css';

const PageBarContext = createContext<HTMLElement | null>(null);

interface PageViewsProps<Value extends string> {
  label: string;
  value: Value;
  onChange: (value: Value) => void;
  views: { value: Value; label: ReactNode; content: ReactNode }[];
}

/** A page with a bar of views on top. Each view fills the rest, and stays as it was left while another is shown. */
export function PageViews<Value extends string>({ label, value, onChange, views }: PageViewsProps<Value>) {
  const [actions, setActions] = useState<HTMLElement | null>(null);
  return (
    <Tabs.Root className={styles.page} value={value} onValueChange={onChange}>
      <header className={styles.bar}>
        <Tabs.List className={tabStyles.tabs} data-place="bar" aria-label={label} activateOnFocus>
          {views.map((view) => (
            <Tabs.Tab key={view.value} className={tabStyles.tab} value={view.value}>
              {view.label}
            </Tabs.Tab>
          ))}
        </Tabs.List>
        <div ref={setActions} className={styles.actions} />
      </header>
      <PageBarContext value={actions}>
        {views.map((view) => (
          <Tabs.Panel key={view.value} className={styles.view} value={view.value} keepMounted>
            <PreservedView name={view.value} active={view.value === value}>
              {view.content}
            </PreservedView>
          </Tabs.Panel>
        ))}
      </PageBarContext>
    </Tabs.Root>
  );
}

/** Buttons of a view, at the right end of the bar for as long as the view is shown. */
export function PageActions({ children }: { children: ReactNode }) {
  const bar = useContext(PageBarContext);
  const isShown = useContext(PageActiveContext);
  return bar && isShown && createPortal(children, bar);
}
