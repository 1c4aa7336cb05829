import type { ComponentProps } from 'react';
import { Modal } from './modal.tsx';
import { GuardScope, useGuardScope, useUnsavedChangesGuard } from './use-unsaved-changes-guard.ts';

interface GuardedModalProps extends ComponentProps<typeof Modal> {
  /** Something is typed in the window itself. A form inside that saves on its own says so by itself. */
  dirty?: boolean;
}

/** A window around forms: it asks before it puts away what was typed into them. */
export function GuardedModal({ dirty = false, locked = false, onClose, ...modal }: GuardedModalProps) {
  const { scope, mayLeave } = useGuardScope();
  return (
    <GuardScope value={scope}>
      <OwnFields dirty={dirty} locked={locked} onClose={onClose} />
      <Modal {...modal} locked={locked} onClose={() => mayLeave() && onClose()} />
    </GuardScope>
  );
}

type OwnState = Required<Pick<GuardedModalProps, 'dirty' | 'locked' | 'onClose'>>;

function OwnFields({ dirty, locked, onClose }: OwnState) {
  useUnsavedChangesGuard(dirty, locked, undefined, onClose);
  return null;
}
