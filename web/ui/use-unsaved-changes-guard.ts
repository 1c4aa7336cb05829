import { createContext, useCallback, useContext, useEffect, useRef, useState } from 'react';
import { PageActiveContext } from './page-active.ts';

/** Goes to the window before the page changes its address; who cancels it keeps the user here. */
export const beforeNavigationEvent = 'vorn:before-navigation';

/** The user said yes to what is going on just now: one click raises one question. */
let isAgreed = false;

interface FormState {
  dirty: boolean;
  saving: boolean;
  subject: string;
}

/** Stands around forms that a window puts away by itself, while the page stays where it is: each says how it stands. */
export const GuardScope = createContext<((form: object, state?: FormState) => void) | undefined>(undefined);

/** How the forms in the scope stand. `mayLeave` asks for them, as a change of the address would. */
export function useGuardScope() {
  // The next key may come before the window is drawn again.
  const [forms] = useState(() => new Map<object, FormState>());
  const [isSaving, setIsSaving] = useState(false);
  const scope = useCallback(
    (form: object, state?: FormState) => {
      if (state) forms.set(form, state);
      else forms.delete(form);
      setIsSaving(hasSavingForm());
    },
    [forms],
  );
  const hasSavingForm = () => [...forms.values()].some(({ saving }) => saving);
  const unsavedForm = () => [...forms.values()].find(({ dirty }) => dirty);
  return {
    scope,
    isSaving,
    isUnsaved: () => unsavedForm() !== undefined,
    mayLeave() {
      const unsaved = unsavedForm();
      return !hasSavingForm() && (!unsaved || mayGiveUp(unsaved.subject));
    },
  };
}

function mayGiveUp(subject: string): boolean {
  isAgreed ||= confirm(`${subject}有未保存修改。离开前请先保存；确定放弃修改并离开吗？`);
  queueMicrotask(() => {
    isAgreed = false;
  });
  return isAgreed;
}

/**
 * Asks before unsaved changes are left behind, and keeps the user here while a save is running. A page that is kept for
 * the user's return forgets with `giveUp` what they gave up.
 */
export function useUnsavedChangesGuard(
  dirty: boolean,
  saving = false,
  subject = '当前资料',
  giveUp?: () => void,
): void {
  const isPageActive = useContext(PageActiveContext);
  const scope = useContext(GuardScope);
  const latestGiveUp = useRef(giveUp);
  useEffect(() => {
    latestGiveUp.current = giveUp;
  });

  useEffect(() => {
    if (!dirty && !saving) return;

    function onUnload(event: BeforeUnloadEvent) {
      event.preventDefault();
    }

    function onNavigation(event: Event) {
      if (!isPageActive || event.defaultPrevented) return;
      if (saving || !mayGiveUp(subject)) return event.preventDefault();
      // Another form may still keep the user here.
      queueMicrotask(() => event.defaultPrevented || latestGiveUp.current?.());
    }

    window.addEventListener('beforeunload', onUnload);
    window.addEventListener(beforeNavigationEvent, onNavigation);
    return () => {
      window.removeEventListener('beforeunload', onUnload);
      window.removeEventListener(beforeNavigationEvent, onNavigation);
    };
  }, [dirty, saving, subject, isPageActive]);

  useEffect(() => {
    if (!scope || (!dirty && !saving)) return;
    const form = {};
    scope(form, { dirty, saving, subject });
    return () => scope(form);
  }, [scope, dirty, saving, subject]);
}
