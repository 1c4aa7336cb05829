/*
 * Exercises the anchor hook in a browser, with a scrolling box 200 pixels high whose target lies
 * inside two nested folds. A single test re-renders that box step by step: the content arrives
 * late, then moves down, and at last the user scrolls away.
 */
import { useRef } from 'react';
import { expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { Fold } from '../ui/fold.tsx';
import { useSettingsAnchor } from './use-settings-anchor.ts';

interface SettingsProps {
  anchor: string;
  isLoaded?: boolean;
  /** Of what stands above the place. */
  height?: number;
}

function Settings({ anchor, isLoaded = true, height = 1000 }: SettingsProps) {
  const page = useRef<HTMLDivElement>(null);
  useSettingsAnchor(page, anchor);
  return (
    <div ref={page} data-testid="page" style={{ height: 200, overflow: 'auto', overflowAnchor: 'none' }}>
      <div>
        <div style={{ height }} />
        {isLoaded && (
          <Fold title="更多">
            <Fold title="更多的更多">
              <p id="客户">要找的地方</p>
            </Fold>
          </Fold>
        )}
        <div style={{ height: 1000 }} />
      </div>
    </div>
  );
}

test('a place is found once its section has loaded, however deep it is folded away, and kept in view', async () => {
  const anchor = encodeURIComponent('客户');
  const screen = await render(<Settings anchor={anchor} isLoaded={false} />);
  const page = screen.getByTestId('page').element();
  await screen.rerender(<Settings anchor={anchor} />);
  await expect.element(screen.getByText('要找的地方')).toBeVisible();
  await expect.poll(() => page.scrollTop).toBeGreaterThan(900);
  await screen.rerender(<Settings anchor={anchor} height={1500} />);
  // The box turns off the browser's own scroll anchoring, so the extra 500 pixels have to be made
  // up for by the hook.
  await expect.poll(() => page.scrollTop).toBeGreaterThan(1400);

  await userEvent.keyboard('{Home}');
  page.scrollTop = 0;
  await screen.rerender(<Settings anchor={anchor} height={800} />);
  // This escape sequence is cut short, so `decodeURIComponent` throws on it; the hook has to
  // survive that.
  await screen.rerender(<Settings anchor="%E0%A4%A" />);
  // Two animation frames leave time for a late scroll, which an immediate check would miss.
  await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));
  expect(page.scrollTop).toBe(0);
});
