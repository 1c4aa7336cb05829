import { useState } from 'react';
import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { useStickToBottom } from './use-stick-to-bottom.ts';

function List({ newestSend }: { newestSend?: string }) {
  const [list, setList] = useState<HTMLElement | null>(null);
  useStickToBottom(list, { isPaused: false, newestSend });
  return (
    <div ref={setList} data-testid="list" style={{ height: 400, overflowY: 'auto' }}>
      <div style={{ height: 1000 }} />
    </div>
  );
}

const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve));
const nextTask = () => new Promise((resolve) => setTimeout(resolve));

test('the end stays in sight when much comes at once, and who reads further up is left there until they send', async () => {
  const { getByTestId, rerender } = await render(<List />);
  const list = getByTestId('list').element();
  const fromEnd = () => list.scrollHeight - list.scrollTop - list.clientHeight;
  const grow = (height: number) => {
    (list.firstElementChild as HTMLElement).style.height = `${height}px`;
  };
  await expect.poll(fromEnd).toBe(0);

  // The browser tells of the first move when the next message is there already.
  grow(1200);
  await nextFrame();
  await nextTask();
  grow(1400);
  await nextFrame();
  await nextFrame();
  expect(fromEnd()).toBe(0);

  list.scrollTop = 500;
  await nextFrame();
  await nextFrame();
  grow(1600);
  await nextFrame();
  await nextFrame();
  expect(list.scrollTop).toBe(500);

  await rerender(<List newestSend="a" />);
  expect(fromEnd()).toBe(0);
  grow(1800);
  await nextFrame();
  await nextFrame();
  expect(fromEnd()).toBe(0);
});
