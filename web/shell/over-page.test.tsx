/*
 * Checks in a browser that a window hides when the page changes and comes back with its typed
 * text.
 */
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import '../ui/ground.css';
import { Modal } from '../ui/modal.tsx';
import { OverPage } from './over-page.tsx';
import { type Shell, ShellContext } from './shell-context.ts';

test('a window gives way to the page that a link in it leads to, and is found again as it was left', async () => {
  // The shell is a stub with nothing but the page name, which is all that `OverPage` reads from
  // it.
  const at = (name: string) => (
    <ShellContext value={{ route: { page: name } } as Shell}>
      <OverPage>
        <Modal title="报价工作台" onClose={() => {}}>
          <input aria-label="型号" />
        </Modal>
      </OverPage>
    </ShellContext>
  );
  const { rerender } = await render(at('chat'));
  await page.getByLabelText('型号').fill('A-7');
  // `OverPage` remembers "chat" from its first render, so "settings" makes its content inactive.
  await rerender(at('settings'));
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  await rerender(at('chat'));
  await expect.element(page.getByRole('dialog').getByLabelText('型号')).toHaveValue('A-7');
});
