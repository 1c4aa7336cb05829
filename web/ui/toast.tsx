import type { ReactNode } from 'react';
import { createPortal } from 'react-dom';
import styles from './toast.module.css';

/** One place for the toasts of all features, so that two at a time stand above each other. */
let toastArea: HTMLElement | undefined;

function area(): HTMLElement {
  if (!toastArea) {
    toastArea = document.createElement('div');
    toastArea.className = styles.toasts ?? '';
    document.body.append(toastArea);
  }
  return toastArea;
}

/** Tells that something happened, and offers to undo or close it. Errors are never toasts. */
export function Toast({ children, action }: { children: ReactNode; action: ReactNode }) {
  return createPortal(
    <div className={styles.toast} role="status">
      <span>{children}</span>
      {action}
    </div>,
    area(),
  );
}
