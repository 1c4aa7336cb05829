import { useState } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { patience } from '../../../test/patience.ts';
import { readMarker } from './seen-messages.ts';
import { useMarkVisibleRead } from './use-mark-visible-read.ts';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

function List({ count, isCovered }: { count: number; isCovered: boolean }) {
  const [list, setList] = useState<HTMLElement | null>(null);
  useMarkVisibleRead(list, 'chat');
  return (
    <>
      <div ref={setList} style={{ height: 460, overflowY: 'auto' }}>
        {Array.from({ length: count }, (_, index) => (
          <div key={index} {...readMarker(String(index))} style={{ height: 1 }} />
        ))}
        <div {...readMarker('half in sight')} style={{ height: 2 * (460 - count) }} />
      </div>
      {isCovered && <div style={{ position: 'fixed', inset: 0 }} />}
    </>
  );
}

test('what the user sees is reported, up to 200 messages at a time', async () => {
  const batches: string[][] = [];
  vi.spyOn(window, 'fetch').mockImplementation(async (_, options) => {
    batches.push(JSON.parse(String(options?.body)).messageIds);
    return Response.json({ ok: true });
  });
  const hasFocus = vi.spyOn(document, 'hasFocus').mockReturnValue(true);
  const sizes = () => batches.map(({ length }) => length);

  const { rerender } = await render(<List count={450} isCovered />);
  await vi.advanceTimersByTimeAsync(1000);
  expect(sizes()).toEqual([]);
  await rerender(<List count={450} isCovered={false} />);
  await vi.waitFor(() => expect(sizes()).toEqual([200, 200, 50]), patience);
  expect(new Set(batches.flat()).size).toBe(450);

  hasFocus.mockReturnValue(false);
  await rerender(<List count={455} isCovered={false} />);
  await vi.advanceTimersByTimeAsync(1000);
  expect(sizes()).toHaveLength(3);
  hasFocus.mockReturnValue(true);
  window.dispatchEvent(new Event('focus'));
  await vi.waitFor(() => expect(sizes()).toEqual([200, 200, 50, 5]), patience);
});
