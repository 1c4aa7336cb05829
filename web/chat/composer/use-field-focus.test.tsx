import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { useFieldFocus } from './use-field-focus.ts';

function Field({ inFlight }: { inFlight: boolean }) {
  const field = useFieldFocus(undefined, inFlight);
  return <textarea ref={field} aria-label="message" disabled={inFlight} />;
}

test('after a send the user types on, but never from the middle of what the locked field did not take', async () => {
  const { rerender } = await render(<Field inFlight={false} />);
  const field = page.getByLabelText('message');
  await field.click();
  await rerender(<Field inFlight />);
  await rerender(<Field inFlight={false} />);
  await expect.element(field).toHaveFocus();

  await rerender(<Field inFlight />);
  await userEvent.keyboard('USD 1');
  await rerender(<Field inFlight={false} />);
  await userEvent.keyboard('4.20');
  await expect.element(field).toHaveValue('');
});
