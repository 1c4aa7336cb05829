import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import './ground.css';
import { PreservedView } from './preserved-view.tsx';

test('a page is as far down as it was left when it is shown again', async () => {
  const view = (active: boolean) => (
    <PreservedView name="list" active={active}>
      <div data-testid="list" style={{ height: 100, overflow: 'auto' }}>
        <div style={{ height: 5000 }} />
      </div>
    </PreservedView>
  );
  const { rerender, getByTestId } = await render(view(false));
  expect(getByTestId('list').query()).toBeNull();

  await rerender(view(true));
  const list = getByTestId('list').element();
  list.scrollTop = 1200;
  await new Promise((resolve) => list.addEventListener('scroll', resolve, { once: true }));
  await rerender(view(false));
  expect(list.scrollTop).toBe(0);
  await rerender(view(true));
  expect(list.scrollTop).toBe(1200);
});
