import type { ComponentProps } from 'react';
import { Modal } from './modal.tsx';
import { GuardScope, useGuardScope } from './use-unsaved-changes-guard.ts';

/** A window around forms: it asks before it puts away what was typed into them. */
export function GuardedModal({ onClose, ...modal }: ComponentProps<typeof Modal>) {
  const { scope, mayLeave } = useGuardScope();
  return (
    <GuardScope value={scope}>
      <Modal {...modal} onClose={() => mayLeave() && onClose()} />
    </GuardScope>
  );
}
