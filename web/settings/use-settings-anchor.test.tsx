import { useRef } from 'react';
import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { Fold } from '../ui/fold.tsx';
import { useSettingsAnchor } from './use-settings-anchor.ts';

function Settings({ anchor, isLoaded }: { anchor: string; isLoaded: boolean }) {
  const page = useRef<HTMLDivElement>(null);
  useSettingsAnchor(page, anchor);
  return (
    <div ref={page} data-testid="page" style={{ height: 200, overflow: 'auto' }}>
      <div style={{ height: 1000 }} />
      {isLoaded && (
        <Fold title="更多">
          <Fold title="更多的更多">
            <p id="客户">要找的地方</p>
          </Fold>
        </Fold>
      )}
      <div style={{ height: 1000 }} />
    </div>
  );
}

test('a place is found once its section has loaded, however deep it is folded away', async () => {
  const screen = await render(<Settings anchor={encodeURIComponent('客户')} isLoaded={false} />);
  await screen.rerender(<Settings anchor={encodeURIComponent('客户')} isLoaded />);
  await expect.element(screen.getByText('要找的地方')).toBeVisible();
  const page = screen.getByTestId('page').element();
  await expect.poll(() => page.scrollTop).toBeGreaterThan(900);

  page.scrollTop = 0;
  await screen.rerender(<Settings anchor="%E0%A4%A" isLoaded />);
  expect(page.scrollTop).toBe(0);
});
