import { randomBytes } from 'node:crypto';
import { expect, test } from 'vitest';
import { buildZip } from '../../../../test/builders/chat-export.ts';
import { archiveMaxBytes, historyArchive } from './read-archive.ts';

const MB = 1024 * 1024;
const chat = '[15/10/2026, 08:55:12] Ana: 你好';
const photo = Buffer.from('a photo');

/** The archive with another text of the same length, wherever it stands. */
function replaced(zip: Buffer, text: string, by: string): Buffer {
  return Buffer.from(zip.toString('latin1').replaceAll(text, by), 'latin1');
}

/** The archive with other bytes in the first record of its directory. */
function patched(zip: Buffer, offset: number, ...values: number[]): Buffer {
  const copy = Buffer.from(zip);
  const record = copy.indexOf('PK\x01\x02');
  for (const [index, value] of values.entries()) copy.writeUInt32LE(value, record + offset + 4 * index);
  return copy;
}

test('gives the text of a chat, and the files that came with it', async () => {
  const zip = await buildZip({
    'Chat/': null,
    'Chat/_chat.txt': chat,
    'Chat/photo.jpg': photo,
    'notes.txt': 'no chat',
    '__MACOSX/_chat.txt': chat,
  });
  const { text, attachments } = await historyArchive(zip, 'Ana.ZIP');
  expect(text).toBe(chat);
  expect([...attachments.keys()]).toEqual(['Chat/photo.jpg', 'notes.txt', '__MACOSX/_chat.txt']);
  expect(attachments.get('Chat/photo.jpg')).toEqual(photo);

  const dashed = '15-10-2026 08:55 - Ana: 你好';
  const texts: [Buffer, string][] = [
    [Buffer.from(`\ufeff${chat}`), 'chat.txt'],
    [Buffer.from(`\ufeff${chat}`, 'utf16le'), 'chat.TXT'],
    [await buildZip({ 'only.txt': 'no stamp' }), 'chat.zip'],
    [await buildZip({ 'notes.txt': '2026-10-20 14:00-15:00 call', 'chat.txt': dashed }), 'chat.zip'],
  ];
  const read = texts.map(async ([upload, name]) => (await historyArchive(upload, name)).text);
  expect(await Promise.all(read)).toEqual([chat, chat, 'no stamp', dashed]);
});

const small = await buildZip({ 'chat.txt': chat, 'xx/evil.txt': 'evil' });
const zeros = await buildZip({ 'zeros.bin': Buffer.alloc(3 * MB) });
/** Shrinks to a hundredth, as long chats do. */
const text = Buffer.concat(Array.from({ length: 18 * 1024 }, () => Buffer.alloc(1024, randomBytes(4))));
const folders = Object.fromEntries(Array.from({ length: 1000 }, (_, index) => [`${index}/`, null]));

const unsafePath = 'ZIP 包含不安全路径、加密项、链接或超过 1000 项';
const unsafeSize = 'ZIP 解压规模、单文件大小或压缩比超过安全限制';

test.each([
  ['a path out of the archive', replaced(small, 'xx/evil', '../evil'), unsafePath],
  ['the same as Windows writes it', replaced(small, 'xx/evil', '..\\evil'), unsafePath],
  ['an absolute path', replaced(small, 'xx/evil', '/x/evil'), unsafePath],
  ['a drive', replaced(small, 'xx/evil', 'C:/evil'), unsafePath],
  ['a path that ends early', replaced(small, 'xx/evil', 'xx/\0vil'), unsafePath],
  ['an encrypted file', patched(small, 8, 0x0008_0001), unsafePath],
  ['a link', await buildZip({ 'chat.txt': '/etc/passwd' }, { mode: 0o120777 }), unsafePath],
  ['1001 entries', await buildZip({ ...folders, 'chat.txt': chat }), unsafePath],
  [
    'one path twice',
    replaced(await buildZip({ '1.txt': chat, '2.txt': chat }), '2.txt', '1.txt'),
    'ZIP 包含重复文件路径',
  ],
  ['a bomb', zeros, unsafeSize],
  ['a file of 21 MB', patched(small, 20, 21 * MB, 21 * MB), unsafeSize],
  [
    '108 MB in six files',
    await buildZip({ 1: text, 2: text, 3: text, 4: text, 5: text, 6: text }),
    unsafeSize,
  ],
  ['a bomb that hides its size', patched(zeros, 24, 10), 'ZIP 数据读取失败'],
  ['a file that lies elsewhere', patched(small, 42, 5), 'ZIP 项无法读取'],
  ['a broken directory', replaced(small, 'PK\x01\x02', 'PK\x01\x01'), 'ZIP 结构或校验异常'],
  ['no end', small.subarray(0, -5), 'ZIP 无法读取或已损坏'],
  ['two chats', await buildZip({ 'a.txt': chat, 'b.txt': chat }), 'ZIP 中有多个 TXT'],
  ['no chat', await buildZip({ 'a.jpg': photo }), 'ZIP 中没有可识别的 TXT 聊天文件'],
])('refuses a ZIP with %s', async (_what, zip, message) => {
  await expect(historyArchive(zip, 'chat.zip')).rejects.toThrow(message);
});

test.each([
  ['HISTORY_ENCODING', 'chat.txt', Buffer.from('[15/10/2026] José', 'latin1')],
  ['HISTORY_TEXT_SIZE', 'chat.txt', Buffer.alloc(20 * MB + 1, 'a')],
  ['HISTORY_ARCHIVE_SIZE', 'chat.zip', Buffer.alloc(archiveMaxBytes + 1)],
  ['HISTORY_FILE_TYPE', 'chat.html', Buffer.from(chat)],
])('refuses an upload with %s', async (code, name, upload) => {
  await expect(historyArchive(upload, name)).rejects.toMatchObject({ code });
});
