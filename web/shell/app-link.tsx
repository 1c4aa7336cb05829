import type { ComponentProps, MouseEvent } from 'react';
import { Link } from '../ui/button.tsx';
import { useShell } from './shell-context.ts';

/**
 * Leads to a place inside the program, such as "?view=access#network". The page is not loaded anew, so nothing that
 * was typed or attached is lost; a click that asks for a new window gets one.
 */
export function AppLink(props: Omit<ComponentProps<typeof Link>, 'onClick' | 'target'>) {
  const { follow } = useShell();

  function open(event: MouseEvent) {
    if (event.ctrlKey || event.metaKey || event.shiftKey || event.altKey) return;
    event.preventDefault();
    follow(props.href);
  }

  return <Link {...props} onClick={open} />;
}
