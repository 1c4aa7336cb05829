import { expect, test } from 'vitest';
import { validateAttachments } from './validate-attachments.ts';

const limit = 25 * 1024 * 1024;

/** Only its size counts: 25 MB need not be filled. */
function file(name: string, size = 1, type = ''): File {
  return Object.defineProperty(new File(['x'], name, { type }), 'size', { value: size });
}

test('each refused file has its reason, and the others are taken', () => {
  const given = [
    file('a.mp4', limit),
    file('b.mp4', limit + 1),
    file('c.txt', 0),
    file('d.HTM'),
    file('e.txt'),
  ];
  const { files, errors } = validateAttachments(given, 0);
  expect(files.map(({ name }) => name)).toEqual(['a.mp4', 'e.txt']);
  expect(errors).toEqual([
    'b.mp4：文件超过 25 MB',
    'c.txt：文件为空，无法发送',
    'd.HTM：该文件类型不允许发送',
  ]);
});

test('six files go out at once, those that wait already among them', () => {
  const { files, errors } = validateAttachments(
    Array.from('abcdefgh', (name) => file(name)),
    2,
  );
  expect(files).toHaveLength(4);
  expect(errors).toEqual(['最多添加 6 个附件，请先移除后再添加']);
});

test('a picture from the clipboard gets the type that the server asks for', () => {
  const [picture, film] = validateAttachments([file('a.PNG'), file('b.mp4')], 0).files;
  expect([picture?.type, film?.type]).toEqual(['image/png', '']);
});
