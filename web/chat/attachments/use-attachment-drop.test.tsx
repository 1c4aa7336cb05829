import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { useAttachmentDrop } from './use-attachment-drop.ts';

function Zone({ name, hidden }: { name: string; hidden?: boolean }) {
  const { zone, isDragging } = useAttachmentDrop<HTMLParagraphElement>({
    enabled: true,
    onFiles() {},
    onError() {},
  });
  return (
    <p ref={zone} hidden={hidden} data-testid={name}>
      {isDragging ? '松开即可添加' : name}
    </p>
  );
}

/** What the browser is told that a drop here would do. */
function dragOver(element: Element): string {
  const dataTransfer = { types: ['Files'], files: [], items: [], dropEffect: 'move' };
  const event = new DragEvent('dragover', { bubbles: true, cancelable: true });
  Object.defineProperty(event, 'dataTransfer', { value: dataTransfer });
  element.dispatchEvent(event);
  expect(event.defaultPrevented).toBe(true);
  return dataTransfer.dropEffect;
}

test('each zone takes files whatever other zones there are, and nothing beside them does', async () => {
  await render(
    <>
      <Zone name="first" />
      <Zone name="second" />
      <Zone name="closed" hidden />
    </>,
  );
  for (const name of ['first', 'second']) {
    expect(dragOver(page.getByTestId(name).element())).toBe('copy');
    await expect.element(page.getByTestId(name)).toHaveTextContent('松开即可添加');
  }
  expect(dragOver(document.body)).toBe('none');
});
