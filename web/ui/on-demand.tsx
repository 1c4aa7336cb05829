import { type ComponentType, createElement, lazy, useContext } from 'react';
import { Button } from './button.tsx';
import { AttemptContext } from './error-boundary.tsx';
import { Modal } from './modal.tsx';

/**
 * A screen whose code comes while the page is idle, or when it is first shown; a `Suspense` around it says so meanwhile.
 * Code that could not be loaded is asked for again when the user lets the `ErrorBoundary` draw the screen anew, which `lazy`
 * alone never does. A window says it by itself and is asked for when it is opened again: what is typed around it stays.
 */
export function onDemand<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
): ComponentType<Props> {
  const attempts: ComponentType<Props>[] = [];
  // Never in place of one that is shown: what is typed there would go.
  screens.push(async () => attempts.push(await load()));
  return function OnDemand(props) {
    const attempt = useContext(AttemptContext);
    attempts[attempt] ??= lazy(async () => ({
      default: await load().catch((error: unknown) => absentScreen(error, () => delete attempts[attempt])),
    }));
    return createElement(attempts[attempt], props);
  };
}

/** What loads each. It grows meanwhile: a screen brings those that it opens. */
const screens: (() => Promise<unknown>)[] = [];

/**
 * Loads all screens one by one while the page is idle, of which Safari doesn't tell. React shows what `lazy` brings only after
 * 300 ms; these open at once. The first that fails ends it: some browsers never ask again for what they could not load.
 */
export async function loadScreensAhead(): Promise<void> {
  for (const load of screens) {
    await new Promise((resolve) => (globalThis.requestIdleCallback ?? setTimeout)(resolve));
    await load();
  }
}

/** The program has been stopped or updated since the page was opened. */
function absentScreen(error: unknown, forget: () => void) {
  return function AbsentScreen({ onClose }: { onClose?: () => void }) {
    if (!onClose) throw error;
    const close = () => {
      forget();
      onClose();
    };
    return (
      <Modal
        title="暂时无法打开"
        width="small"
        onClose={close}
        actions={<Button onClick={close}>关闭</Button>}
      >
        <p>请确认软件正在运行，然后再打开一次。软件刚更新过时，请先保存正在填写的内容，再刷新页面。</p>
      </Modal>
    );
  };
}
