import { useState } from 'react';
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { AmountInput } from './amount-input.tsx';

test.each<{ typed: string; value: number | null; shown: string }>([
  { typed: '', value: null, shown: '' },
  { typed: '0', value: 0, shown: '0' },
  { typed: '4.30', value: 4.3, shown: '4.30' },
  { typed: '4。5', value: 4.5, shown: '4.5' },
  { typed: '-3x', value: 3, shown: '3' },
])('typing "$typed" means $value', async ({ typed, value, shown }) => {
  const values: (number | null)[] = [];
  function Form() {
    const [amount, setAmount] = useState<number | null>(7);
    values.push(amount);
    return <AmountInput aria-label="单价" value={amount} onChange={setAmount} />;
  }
  await render(<Form />);
  const field = page.getByLabelText('单价');
  await expect.element(field).toHaveValue('7');
  await userEvent.clear(field);
  if (typed) await userEvent.type(field, typed);
  await expect.element(field).toHaveValue(shown);
  expect(values.at(-1)).toBe(value);
});

test.each([
  { pasted: '12,480.50', price: '12480.50', pieces: '12480.50' },
  { pasted: '4,38', price: '', pieces: '' },
  { pasted: '0,051', price: '', pieces: '' },
  { pasted: '2.000', price: '2.000', pieces: '2000' },
  { pasted: '1.250.000', price: '', pieces: '1250000' },
  // What is left while somebody types that.
  { pasted: '1250.000', price: '1250.000', pieces: '1250000' },
  { pasted: '0.125', price: '0.125', pieces: '0.125' },
])('"$pasted" is a price of "$price", and "$pieces" pieces', async ({ pasted, price, pieces }) => {
  function Form({ whole }: { whole: boolean }) {
    const [amount, setAmount] = useState<number | null>(null);
    return <AmountInput aria-label="数" whole={whole} value={amount} onChange={setAmount} />;
  }
  for (const whole of [false, true]) {
    const screen = await render(<Form whole={whole} />);
    await page.getByLabelText('数').fill(pasted);
    await expect.element(page.getByLabelText('数')).toHaveValue(whole ? pieces : price);
    await screen.unmount();
  }
});

test('an amount that changes by itself gives way to the next key, and waits for whoever has emptied the field', async () => {
  function Form({ sum }: { sum: number }) {
    const [amount, setAmount] = useState<number | null>(null);
    // Nobody pays nothing.
    return (
      <AmountInput
        aria-label="单价"
        value={amount}
        usual={sum}
        onChange={(next) => setAmount(next || null)}
      />
    );
  }
  const screen = await render(<Form sum={17.5} />);
  const field = page.getByLabelText('单价');
  await field.click();
  await screen.rerender(<Form sum={3.6} />);
  await expect.element(field).toHaveValue('3.6');
  await userEvent.keyboard('9');
  await expect.element(field).toHaveValue('9');

  await userEvent.clear(field);
  await screen.rerender(<Form sum={4.1} />);
  await expect.element(field).toHaveValue('');
  await userEvent.keyboard('0');
  await expect.element(field).toHaveValue('0');
  await userEvent.keyboard('{Tab}');
  await expect.element(field).toHaveValue('4.1');
});
