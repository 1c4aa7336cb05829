import { Tabs as BaseTabs } from '@base-ui/react/tabs';
import type { ReactNode } from 'react';
import styles from './tabs.module.css';

interface TabsProps<Value extends string> {
  label: string;
  value: Value;
  onChange: (value: Value) => void;
  tabs: { value: Value; label: ReactNode }[];
  /** On top of a card, whose edges they keep. */
  place?: 'card';
  /** What the chosen tab shows. */
  children: ReactNode;
}

/** Changes what a page or window shows. The arrow keys move between the tabs and choose at once. */
export function Tabs<Value extends string>({
  label,
  value,
  onChange,
  tabs,
  place,
  children,
}: TabsProps<Value>) {
  return (
    <BaseTabs.Root className={styles.root} value={value} onValueChange={onChange}>
      <BaseTabs.List className={styles.tabs} data-place={place} aria-label={label} activateOnFocus>
        {tabs.map((tab) => (
          <BaseTabs.Tab key={tab.value} className={styles.tab} value={tab.value}>
            {tab.label}
          </BaseTabs.Tab>
        ))}
      </BaseTabs.List>
      <BaseTabs.Panel key={value} className={styles.panel} value={value}>
        {children}
      </BaseTabs.Panel>
    </BaseTabs.Root>
  );
}
