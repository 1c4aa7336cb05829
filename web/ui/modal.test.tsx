import { useState } from 'react';
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import './tokens.css';
import './ground.css';
import { Button } from './button.tsx';
import { ConfirmDialog } from './confirm-dialog.tsx';
import { ContextMenu } from './context-menu.tsx';
import { Field, Input } from './field.tsx';
import { MenuButton } from './menu.tsx';
import { Modal } from './modal.tsx';
import { PreservedView } from './preserved-view.tsx';

const dialogs = page.getByRole('dialog');

/** A window with a field, from which a question and a menu open. */
function Editor({ title, onClose }: { title: string; onClose: () => void }) {
  const [asks, setAsks] = useState(false);
  const ask = () => setAsks(true);
  return (
    <Modal title={title} onClose={onClose}>
      <Field label="公司名">
        <Input />
      </Field>
      <Button onClick={ask}>删除</Button>
      <MenuButton items={[{ label: '删除全部', action: ask }]}>
        <Button>更多</Button>
      </MenuButton>
      {asks && (
        <ConfirmDialog
          title="删除客户"
          message="删除？"
          consequences={[]}
          onClose={() => setAsks(false)}
          onConfirm={() => {}}
        />
      )}
    </Modal>
  );
}

function EditorPage() {
  const [open, setOpen] = useState(false);
  return (
    <>
      <Button onClick={() => setOpen(true)}>编辑</Button>
      {open && <Editor title="客户" onClose={() => setOpen(false)} />}
    </>
  );
}

test('Escape closes only what lies on top, and the focus goes back one step at a time', async () => {
  await render(<EditorPage />);
  const edit = page.getByRole('button', { name: '编辑' });
  await edit.click();
  await expect.element(page.getByRole('button', { name: '关闭弹窗' })).toHaveFocus();

  const remove = page.getByRole('button', { name: '删除', exact: true });
  await remove.click();
  await expect.element(page.getByRole('dialog', { name: '删除客户' })).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(remove).toHaveFocus();
  expect(dialogs.elements()).toHaveLength(1);

  const more = page.getByRole('button', { name: '更多' });
  await more.click();
  await expect.element(page.getByRole('menuitem')).toHaveFocus();
  await userEvent.keyboard('{Escape}');
  await expect.element(more).toHaveFocus();
  expect(dialogs.elements()).toHaveLength(1);

  await more.click();
  await page.getByRole('menuitem').click();
  await expect.element(page.getByRole('dialog', { name: '删除客户' })).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(more).toHaveFocus();

  await userEvent.keyboard('{Escape}');
  await expect.element(edit).toHaveFocus();
  expect(dialogs.elements()).toHaveLength(0);
});

test('two windows that know nothing of each other do not both close on one Escape', async () => {
  function Page() {
    const [open, setOpen] = useState(['客户', '网络']);
    return open.map((title) => (
      <Editor key={title} title={title} onClose={() => setOpen(open.filter((other) => other !== title))} />
    ));
  }
  await render(<Page />);
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByRole('dialog', { name: '网络' })).not.toBeInTheDocument();
  await expect.element(page.getByRole('dialog', { name: '客户' })).toBeVisible();
});

test('Tab stays inside the window, also after a press beside it', async () => {
  await render(
    <>
      <Button>页面上的按钮</Button>
      <ConfirmDialog
        title="保存"
        message="保存？"
        consequences={[]}
        pending
        onClose={() => {}}
        onConfirm={() => {}}
      />
    </>,
  );
  await expect.element(page.getByRole('button', { name: '关闭弹窗' })).toHaveFocus();
  await userEvent.click(document.body, { position: { x: 2, y: 2 }, force: true });
  for (const key of ['{Tab}', '{Tab}', '{Tab}', '{Shift>}{Tab}{/Shift}']) {
    await userEvent.keyboard(key);
    await expect.element(page.getByRole('button', { name: '关闭弹窗' })).toHaveFocus();
  }
});

test('Tab leaves a menu for what comes after the place where it was opened', async () => {
  function Row() {
    const [open, setOpen] = useState(false);
    const items = [{ label: '归档', action: () => {} }];
    return (
      <>
        <Button onClick={() => setOpen(true)}>更多</Button>
        <Button>下一个</Button>
        {open && <ContextMenu x={0} y={0} items={items} onClose={() => setOpen(false)} />}
      </>
    );
  }
  await render(<Row />);
  await page.getByRole('button', { name: '更多' }).click();
  await expect.element(page.getByRole('menuitem')).toHaveFocus();
  await userEvent.keyboard('{Tab}');
  await expect.element(page.getByRole('button', { name: '下一个' })).toHaveFocus();
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument();
});

test('a window on a hidden page is closed but keeps what was typed', async () => {
  function Pages({ shown }: { shown: string }) {
    return (
      <>
        <PreservedView name="contacts" active={shown === 'contacts'}>
          <Editor title="客户" onClose={() => {}} />
        </PreservedView>
        <PreservedView name="chat" active={shown === 'chat'}>
          <Button>发送</Button>
        </PreservedView>
      </>
    );
  }
  const { rerender } = await render(<Pages shown="contacts" />);
  await page.getByLabelText('公司名').fill('Nordkante');

  await rerender(<Pages shown="chat" />);
  await expect.element(dialogs).not.toBeInTheDocument();
  await page.getByRole('button', { name: '发送' }).click();

  await rerender(<Pages shown="contacts" />);
  await expect.element(page.getByLabelText('公司名')).toHaveValue('Nordkante');
  await expect.element(dialogs).toBeVisible();
});
