import { createContext, useContext, useEffect, useState } from 'react';
import { PageActiveContext } from './page-active.ts';

/** Goes to the window before the page changes its address; who cancels it keeps the user here. */
export const beforeNavigationEvent = 'vorn:before-navigation';

/** Changes of the address to which the user already said yes: one click raises one question. */
const confirmed = new WeakSet<Event>();

/** Stands around forms that a window puts away by itself, while the page stays where it is. */
export const GuardScope = createContext<EventTarget | undefined>(undefined);

/** `mayLeave` asks the forms in the scope, as a change of the address would. */
export function useGuardScope() {
  const [scope] = useState(() => new EventTarget());
  const mayLeave = () => scope.dispatchEvent(new Event(beforeNavigationEvent, { cancelable: true }));
  return { scope, mayLeave };
}

/** Asks before unsaved changes are left behind, and keeps the user here while a save is running. */
export function useUnsavedChangesGuard(dirty: boolean, saving = false, subject = '当前资料'): void {
  const isPageActive = useContext(PageActiveContext);
  const scope = useContext(GuardScope);

  useEffect(() => {
    if (!dirty && !saving) return;

    function onUnload(event: BeforeUnloadEvent) {
      event.preventDefault();
    }

    function onNavigation(event: Event) {
      if (!isPageActive || event.defaultPrevented) return;
      if (saving) event.preventDefault();
      else if (!confirmed.has(event)) {
        if (confirm(`${subject}有未保存修改。离开前请先保存；确定放弃修改并离开吗？`)) confirmed.add(event);
        else event.preventDefault();
      }
    }

    window.addEventListener('beforeunload', onUnload);
    window.addEventListener(beforeNavigationEvent, onNavigation);
    scope?.addEventListener(beforeNavigationEvent, onNavigation);
    return () => {
      window.removeEventListener('beforeunload', onUnload);
      window.removeEventListener(beforeNavigationEvent, onNavigation);
      scope?.removeEventListener(beforeNavigationEvent, onNavigation);
    };
  }, [dirty, saving, subject, isPageActive, scope]);
}
