import { useState } from 'react';
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import '../../ui/tokens.css';
import '../../ui/ground.css';
import { Modal } from '../../ui/modal.tsx';
import { useClientPanelLayout } from './use-client-panel-layout.ts';

/** A chat in a window of this width, with a panel that has opened a form. */
function Chat({ width }: { width: number }) {
  const { container, isOpen } = useClientPanelLayout('chat');
  return (
    <div ref={container} style={{ width }}>
      {isOpen && <Panel />}
    </div>
  );
}

function Panel() {
  const [isTyping, setIsTyping] = useState(true);
  return (
    <aside aria-label="客户档案">
      {isTyping && (
        <Modal title="销售记录" onClose={() => setIsTyping(false)}>
          <input aria-label="金额" />
        </Modal>
      )}
    </aside>
  );
}

test('a window that gets narrower puts the panel away only once the form that it opened is closed', async () => {
  const { rerender } = await render(<Chat width={1200} />);
  await page.getByLabelText('金额').fill('4724.64');
  await rerender(<Chat width={900} />);
  await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));
  await expect.element(page.getByLabelText('金额')).toHaveValue('4724.64');
  await page.getByRole('button', { name: '关闭弹窗' }).click();
  await expect.element(page.getByLabelText('客户档案')).not.toBeInTheDocument();
});
