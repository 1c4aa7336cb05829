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
  await expect.element(page.getByLabelText('公司名')).toHaveFocus();

  const remove = page.getByRole('button', { name: '删除', exact: true });
  await remove.click();
  await expect.element(page.getByRole('button', { name: '取消' })).toHaveFocus();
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
      <ConfirmDialog title="保存" message="保存？" onClose={() => {}} onConfirm={() => {}} />
    </>,
  );
  const names = ['确认删除', '关闭弹窗', '取消'];
  await expect.element(page.getByRole('button', { name: '取消' })).toHaveFocus();
  await userEvent.click(document.body, { position: { x: 2, y: 2 }, force: true });
  for (const name of [...names, ...names]) {
    await userEvent.keyboard('{Tab}');
    await expect.element(page.getByRole('button', { name })).toHaveFocus();
  }
});

test('the focus goes on where what was pressed has gone, and back through windows that are closed by now', async () => {
  function Rows() {
    const [rows, setRows] = useState(['甲', '乙', '丙']);
    const [asked, setAsked] = useState<{ row: string; isSure: boolean }>();
    return (
      <>
        <Button>新建</Button>
        {rows.map((row) => (
          <div key={row}>
            <Button onClick={() => setAsked({ row, isSure: false })}>删除{row}</Button>
          </div>
        ))}
        {asked && (
          <ConfirmDialog
            key={String(asked.isSure)}
            title="删除"
            message="删除？"
            confirmLabel={asked.isSure ? '确定' : '继续'}
            onClose={() => setAsked(undefined)}
            onConfirm={() => {
              setAsked(asked.isSure ? undefined : { ...asked, isSure: true });
              if (asked.isSure) setRows(rows.filter((other) => other !== asked.row));
            }}
          />
        )}
      </>
    );
  }
  await render(<Rows />);
  for (const [row, next] of [
    ['乙', '删除丙'],
    ['丙', '删除甲'],
    ['甲', '新建'],
  ] as const) {
    await page.getByRole('button', { name: `删除${row}` }).click();
    await page.getByRole('button', { name: '继续' }).click();
    await page.getByRole('button', { name: '确定' }).click();
    await expect.element(page.getByRole('button', { name: next })).toHaveFocus();
  }
});

test('a window that gave way to one opened from it gives the focus back to where it was opened itself', async () => {
  function Paper() {
    const [shown, setShown] = useState<'paper' | 'price'>();
    return (
      <>
        <Button onClick={() => setShown('paper')}>查看详情</Button>
        {shown && (
          <Modal title="报价单" active={shown === 'paper'} onClose={() => setShown(undefined)}>
            <Button onClick={() => setShown('price')}>重新报价</Button>
          </Modal>
        )}
        {shown === 'price' && (
          <Modal title="核价" onClose={() => setShown('paper')}>
            <Button>确认此价格</Button>
          </Modal>
        )}
      </>
    );
  }
  await render(<Paper />);
  const open = page.getByRole('button', { name: '查看详情' });
  await open.click();
  const priceAgain = page.getByRole('button', { name: '重新报价' });
  await priceAgain.click();
  await expect.element(page.getByRole('button', { name: '确认此价格' })).toHaveFocus();
  await userEvent.keyboard('{Escape}');
  await expect.element(priceAgain).toHaveFocus();
  await userEvent.keyboard('{Escape}');
  await expect.element(open).toHaveFocus();
});

test('what is switched off while it works has the focus afterwards, and a window begins with what arrives late', async () => {
  const answer = Promise.withResolvers<void>();
  const arrival = Promise.withResolvers<void>();
  function Late() {
    const [isThere, setIsThere] = useState(false);
    const [busy, setBusy] = useState(false);
    arrival.promise.then(() => setIsThere(true));
    function save() {
      setBusy(true);
      answer.promise.then(() => setBusy(false));
    }
    return (
      <Modal title="客户" onClose={() => {}}>
        {isThere ? (
          <Button busy={busy} onClick={save}>
            保存
          </Button>
        ) : (
          '正在读取…'
        )}
      </Modal>
    );
  }
  await render(<Late />);
  await expect.element(dialogs).toHaveFocus();
  arrival.resolve();
  const save = page.getByRole('button', { name: '保存' });
  await expect.element(save).toHaveFocus();
  await userEvent.keyboard('{Enter}');
  await expect.element(save).toBeDisabled();
  await expect.poll(() => document.activeElement).toBe(document.body);
  answer.resolve();
  await expect.element(save).toHaveFocus();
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

test('a key that chooses a Chinese character does nothing else, in a window or outside', async () => {
  const heard: string[] = [];
  const field = <Input aria-label="姓名" onKeyDown={({ key }) => heard.push(key)} />;
  const window = (
    <Modal title="客户" onClose={() => heard.push('closed')}>
      {field}
    </Modal>
  );
  for (const place of [field, window]) {
    const { unmount } = await render(place);
    // Safari tells of it by the number alone.
    for (const sign of [{ isComposing: true }, { keyCode: 229 }]) {
      const press = new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, ...sign });
      page.getByLabelText('姓名').element().dispatchEvent(press);
    }
    await unmount();
  }
  expect(heard).toEqual([]);
});
