import { useState } from 'react';
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import '../../ui/tokens.css';
import '../../ui/ground.css';
import { Modal } from '../../ui/modal.tsx';
import { clientPanelLayoutState, useClientPanelLayout } from './use-client-panel-layout.ts';

/** A chat in a window of this width, with a panel that opens a form. */
function Chat({ width }: { width: number }) {
  const { container, isNarrow, isOpen, toggle } = useClientPanelLayout('chat');
  return (
    <div ref={container} style={{ width }}>
      {isNarrow && (
        <button type="button" onClick={toggle}>
          客户
        </button>
      )}
      {isOpen && !isNarrow && <Panel />}
      {isOpen && isNarrow && (
        <Modal title="抽屉" onClose={toggle}>
          <Panel />
        </Modal>
      )}
    </div>
  );
}

function Panel() {
  const [isTyping, setIsTyping] = useState(false);
  return (
    <aside aria-label="客户档案">
      <button type="button" onClick={() => setIsTyping(true)}>
        记录成交
      </button>
      {isTyping && (
        <Modal title="销售记录" onClose={() => setIsTyping(false)}>
          <input aria-label="金额" />
        </Modal>
      )}
    </aside>
  );
}

const drawn = () => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));

test('a window that changes its width moves the panel only once the form that it opened is closed', async () => {
  const { rerender } = await render(<Chat width={1200} />);
  const drawer = page.getByRole('dialog', { name: '抽屉' });
  const fillForm = async () => {
    await page.getByRole('button', { name: '记录成交' }).click();
    await page.getByLabelText('金额').fill('4724.64');
  };
  const closeForm = async () => {
    await drawn();
    await expect.element(page.getByLabelText('金额')).toHaveValue('4724.64');
    await page.getByRole('dialog', { name: '销售记录' }).getByRole('button', { name: '关闭弹窗' }).click();
  };
  await fillForm();
  await rerender(<Chat width={900} />);
  await closeForm();
  await expect.element(page.getByLabelText('客户档案')).not.toBeInTheDocument();

  await page.getByRole('button', { name: '客户' }).click();
  await fillForm();
  await rerender(<Chat width={1200} />);
  await closeForm();
  await expect.element(drawer).not.toBeInTheDocument();
  await expect.element(page.getByLabelText('客户档案')).toBeVisible();

  await rerender(<Chat width={900} />);
  await page.getByRole('button', { name: '客户' }).click();
  await drawer.getByLabelText('客户档案').click();
  await rerender(<Chat width={1200} />);
  await expect.element(drawer).not.toBeInTheDocument();
});

test('what this browser kept of the panel is read within its bounds, and written back whole', async () => {
  const key = 'vorn.client-panel.v1';
  const cases = [
    ['{"width":500,"open":false}', { width: 320, open: false }],
    ['{"width":100,"open":0}', { width: 220, open: true }],
    ['{"width":"wide"}', { width: 256, open: true }],
    ['null', { width: 256, open: true }],
    ['{', { width: 256, open: true }],
  ] as const;
  for (const [stored, layout] of cases) {
    localStorage.setItem(key, stored);
    expect(clientPanelLayoutState(), stored).toEqual(layout);
  }
  localStorage.setItem(key, '{"width":300}');
  await render(<Chat width={900} />);
  expect(localStorage.getItem(key)).toBe('{"width":300,"open":true}');
});
