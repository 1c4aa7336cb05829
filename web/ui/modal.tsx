import { Dialog } from '@base-ui/react/dialog';
import { X } from 'lucide-react';
import { type ReactNode, type SubmitEvent, useContext } from 'react';
import { ActionBar } from './action-bar.tsx';
import { IconButton } from './button.tsx';
import { beginningOf } from './focus-place.ts';
import styles from './modal.module.css';
import { LayerContext, modalStack, useLayer, useReturnFocus } from './modal-stack.ts';
import { PageActiveContext } from './page-active.ts';

interface ModalProps {
  title: ReactNode;
  /** What the window is for, beside its title. */
  note?: ReactNode;
  onClose: () => void;
  /** Closed while false, as on a page that is hidden; what was typed stays. */
  active?: boolean;
  /** Nothing closes it while what it started is running. */
  locked?: boolean;
  /** A drawer stands at the right edge and leaves the list behind it in sight; a panel is a narrow one. */
  width?: 'small' | 'medium' | 'large' | 'wide' | 'document' | 'workbench' | 'drawer' | 'panel';
  /** The content fills the window up to its edges, and scrolls by itself. */
  filled?: boolean;
  /** Makes the content a form. */
  onSubmit?: () => void;
  /** The buttons at the foot. */
  actions?: ReactNode;
  /** How things stand, left of the buttons. */
  status?: ReactNode;
  children: ReactNode;
}

export function Modal({
  title,
  note,
  onClose,
  active = true,
  locked = false,
  width = 'medium',
  filled = false,
  onSubmit,
  actions,
  status,
  children,
}: ModalProps) {
  const open = useContext(PageActiveContext) && active;
  const close = () => {
    if (!locked) onClose();
  };
  const layer = useLayer(open, close);
  useReturnFocus(open, layer);

  const content = (
    <>
      <div className={filled ? styles.filled : styles.body}>{children}</div>
      {actions && <ActionBar status={status}>{actions}</ActionBar>}
    </>
  );

  function submit(event: SubmitEvent) {
    event.preventDefault();
    // A window opened from inside a form is no part of it, though React passes its events on.
    event.stopPropagation();
    onSubmit?.();
  }

  return (
    <LayerContext value={layer}>
      <Dialog.Root open={open} onOpenChange={close}>
        <Dialog.Portal keepMounted>
          <Dialog.Backdrop className={styles.backdrop} forceRender />
          <Dialog.Viewport className={styles.layer}>
            <Dialog.Popup
              ref={layer.panel}
              className={styles.dialog}
              data-width={width}
              aria-modal="true"
              initialFocus={() => {
                const panel = layer.panel.current;
                return modalStack.topmost === layer && panel ? beginningOf(panel) : false;
              }}
              finalFocus={false}
            >
              <header className={styles.head}>
                <div className={styles.title}>
                  <Dialog.Title className="title">{title}</Dialog.Title>
                  {note && <p className="note clip">{note}</p>}
                </div>
                <IconButton label="关闭弹窗" title="关闭" disabled={locked} onClick={close}>
                  <X />
                </IconButton>
              </header>
              {onSubmit ? (
                <form className={styles.content} onSubmit={submit}>
                  {content}
                </form>
              ) : (
                content
              )}
            </Dialog.Popup>
          </Dialog.Viewport>
        </Dialog.Portal>
      </Dialog.Root>
    </LayerContext>
  );
}
