import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { useAttachmentDrop } from './use-attachment-drop.ts';

function Zone({ name, hidden }: { name: string; hidden?: boolean }) {
  const { zone, isDragging, handlers } = useAttachmentDrop<HTMLParagraphElement>({
    enabled: true,
    onFiles() {},
    onError() {},
  });
  return (
    <p ref={zone} hidden={hidden} data-testid={name} onPaste={handlers.onPaste}>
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

const address = 'https://shop.example/a.jpg';

test.each([
  ['a cell', 'text', 'LP123CN\r\n', '<td>LP123CN</td>'],
  ['a cell that holds an address', 'text', address, `<td>${address}</td>`],
  ['a merged cell', 'text', 'LP123CN\t\t\r\n', '<td colspan=3>LP123CN</td>'],
  ['a cell without text', 'file', '\r\n', '<td></td>'],
  ['cells beside each other', 'file', 'A\tB\r\n', '<td>A</td><td>B</td>'],
  ['a screenshot', 'file', '', ''],
  ['a picture of a page', 'file', address, `<img src="${address}">`],
  ['a file that comes with its name', 'file', 'a.png', ''],
])('%s with its picture is pasted as %s', async (_copied, form, text, html) => {
  await render(<Zone name="zone" />);
  const clipboardData = new DataTransfer();
  clipboardData.setData('text/plain', text);
  clipboardData.setData('text/html', html);
  clipboardData.items.add(new File(['picture'], 'a.png', { type: 'image/png' }));
  const paste = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
  page.getByTestId('zone').element().dispatchEvent(paste);
  // What nobody takes, the browser puts into the field.
  expect(paste.defaultPrevented).toBe(form === 'file');
});
