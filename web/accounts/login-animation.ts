import { useSyncExternalStore } from 'react';
import { readStored, writeStored } from '../browser-storage.ts';

const storageKey = 'vorn-connect.login-animation';
const changed = 'vorn:login-animation';

function subscribe(onChange: () => void): () => void {
  // "storage" tells of other windows, the event of this one.
  window.addEventListener(changed, onChange);
  window.addEventListener('storage', onChange);
  return () => {
    window.removeEventListener(changed, onChange);
    window.removeEventListener('storage', onChange);
  };
}

/** Whether the picture of the linking page may move. */
export function useLoginAnimation(): boolean {
  return useSyncExternalStore(subscribe, () => readStored(storageKey) !== 'false');
}

/** Says whether the browser kept the choice. */
export function setLoginAnimation(isOn: boolean): boolean {
  const isKept = writeStored(storageKey, String(isOn));
  window.dispatchEvent(new Event(changed));
  return isKept;
}
