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
  const { files, errors } = validateAttachments(given, 0, 'whatsapp_web');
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
    'whatsapp_web',
  );
  expect(files).toHaveLength(4);
  expect(errors).toEqual(['最多添加 6 个附件，请先移除后再添加']);
});

test('a picture from the clipboard gets the type that the server asks for', () => {
  const [picture, film] = validateAttachments([file('a.PNG'), file('b.mp4')], 0, 'whatsapp_web').files;
  expect([picture?.type, film?.type]).toEqual(['image/png', '']);
});

test('the official channel takes fewer kinds of files, and smaller ones', () => {
  const megabyte = 1024 * 1024;
  const given = [
    file('a.jpg', 5 * megabyte, 'image/jpeg'),
    file('b.png', 5 * megabyte + 1, 'image/png'),
    file('c.webp', 1, 'image/webp'),
    file('d.mp4', 16 * megabyte, 'video/mp4'),
    file('e.mov', 1, 'video/quicktime'),
    file('f.pdf', 20 * megabyte, 'application/pdf'),
    file('g.zip', 1, 'application/zip'),
    file('h.dwg'),
  ];
  const { files, errors } = validateAttachments(given, 0, 'meta');
  expect(files.map(({ name }) => name)).toEqual(['a.jpg', 'd.mp4', 'f.pdf']);
  expect(errors).toEqual([
    'b.png：官方通道只收 JPG 和 PNG 图片，最大 5 MB',
    'c.webp：官方通道只收 JPG 和 PNG 图片，最大 5 MB',
    'e.mov：官方通道只收 MP4 和 3GP 视频，最大 16 MB',
    'g.zip：官方通道只收 PDF、Word、Excel、PPT、TXT 和音频文件',
    'h.dwg：官方通道只收 PDF、Word、Excel、PPT、TXT 和音频文件',
  ]);
});
