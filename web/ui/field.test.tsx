import type {} from '@vitest/browser-playwright';
import { useState } from 'react';
import { expect, test, vi } from 'vitest';
import { cdp, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { Field, Input, TextArea } from './field.tsx';

function Model() {
  const [address, setAddress] = useState('');
  return (
    <form>
      <Field label="名称">
        <Input />
      </Field>
      <Field label="地址">
        <Input type="url" required value={address} onChange={(event) => setAddress(event.target.value)} />
      </Field>
      <Field label="密钥" hint="只存在本机。">
        <Input required />
      </Field>
      <button type="button" onClick={() => setAddress('https://models.example')}>
        常用服务
      </button>
      <button type="submit">保存</button>
    </form>
  );
}

test('a field that keeps a form from being sent says so itself, until it is filled', async () => {
  const screen = await render(<Model />);
  const address = screen.getByLabelText('地址');
  const key = screen.getByLabelText('密钥');
  const save = screen.getByRole('button', { name: '保存' });

  await save.click();
  await expect.element(address).toHaveAccessibleDescription('请填写此项');
  await expect.element(key).toHaveAccessibleDescription('请填写此项');
  await expect.element(address).toHaveFocus();

  await userEvent.type(address, 'models.example');
  await expect.element(address).not.toHaveAccessibleDescription();
  await save.click();
  await expect.element(address).toHaveAccessibleDescription('请填写完整地址，例如 https://example.com');

  await screen.getByRole('button', { name: '常用服务' }).click();
  await expect.element(address).not.toHaveAccessibleDescription();
  await userEvent.type(key, 'k');
  await expect.element(key).toHaveAccessibleDescription('只存在本机。');
});

function Terms() {
  const [currency, setCurrency] = useState('EUR');
  const [place, setPlace] = useState('');
  const take = (text: string) => setCurrency(text.toUpperCase() || 'USD');
  return (
    <form
      onSubmit={(event) => {
        event.preventDefault();
        setCurrency('CNY');
      }}
    >
      <Input aria-label="币种" value={currency} onChange={({ target }) => take(target.value)} />
      <Input
        aria-label="地点"
        value={place}
        usual="Ningbo"
        onChange={({ target }) => setPlace(target.value)}
      />
      <button type="submit">保存</button>
    </form>
  );
}

test('what is typed stands as it is until the field is left, or the form fills it anew', async () => {
  const screen = await render(<Terms />);
  const currency = screen.getByLabelText('币种');
  const place = screen.getByLabelText('地点');

  await userEvent.clear(currency);
  await expect.element(currency).toHaveValue('');
  // A Chinese input method writes all letters again at each key.
  for (const text of ['g', 'gb', 'gbp']) {
    await cdp().send('Input.imeSetComposition', {
      text,
      selectionStart: text.length,
      selectionEnd: text.length,
    });
  }
  await cdp().send('Input.insertText', { text: 'gbp' });
  await expect.element(currency).toHaveValue('gbp');
  await place.click();
  await expect.element(currency).toHaveValue('GBP');
  await userEvent.clear(currency);
  await userEvent.keyboard('{Enter}');
  await expect.element(currency).toHaveValue('CNY');

  await userEvent.clear(place);
  // As another window gets the focus, where the place is to be copied.
  place.element().dispatchEvent(new FocusEvent('focusout', { bubbles: true }));
  await expect.element(place).toHaveValue('');
  await currency.click();
  await expect.element(place).toHaveValue('Ningbo');
});

test('an address of several lines keeps its words apart in a field of one, and its lines until it is typed over', async () => {
  const change = vi.fn();
  const screen = await render(
    <Input
      aria-label="地址"
      value={'12 High Street\r\nLeeds'}
      onChange={({ target }) => change(target.value)}
    />,
  );
  const address = screen.getByLabelText('地址');
  await expect.element(address).toHaveValue('12 High Street Leeds');
  await address.click();
  await userEvent.tab();
  expect(change).not.toHaveBeenCalled();
});

test('what is too long for a field stays there whole, and keeps the form from being sent until it fits', async () => {
  const send = vi.fn((event) => event.preventDefault());
  function Clauses() {
    const [clauses, setClauses] = useState('');
    return (
      <form onSubmit={send}>
        <Field label="条款">
          <TextArea maxLength={5} value={clauses} onChange={({ target }) => setClauses(target.value)} />
        </Field>
        <button type="button" onClick={() => setClauses('FOB')}>
          常用条款
        </button>
        <button type="submit">保存</button>
      </form>
    );
  }
  const screen = await render(<Clauses />);
  const clauses = screen.getByLabelText('条款');
  const save = screen.getByRole('button', { name: '保存' });

  await clauses.fill('FOB Ningbo');
  await expect.element(clauses).toHaveAccessibleDescription('最多 5 个字');
  await save.click();
  await expect.element(clauses).toHaveValue('FOB Ningbo');
  expect(send).not.toHaveBeenCalled();

  await screen.getByRole('button', { name: '常用条款' }).click();
  await expect.element(clauses).not.toHaveAccessibleDescription();
  // Nobody sees the blank that was copied along.
  await clauses.fill('FOB 1 ');
  await save.click();
  await expect.poll(() => send.mock.calls.length).toBe(1);
});
