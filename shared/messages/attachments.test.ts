import { expect, test } from 'vitest';
import { attachmentKind, blockedAttachment } from './attachments.ts';

test.each([
  // name, type, kind, blocked
  ['photo.JPG', '', 'image', false],
  ['photo', 'image/heic', 'image', false],
  ['clip.mp4', 'video/mp4', 'video', false],
  ['clip.mp4', '', 'file', false],
  ['data.json', 'application/json', 'file', false],
  ['report.PDF.exe', '', 'file', true],
  ['setup.BAT', 'text/plain', 'file', true],
  ['logo', 'IMAGE/SVG+XML', 'file', true],
  ['module.mjs', '', 'file', true],
  ['page', 'text/html; charset=utf-8', 'file', true],
])('%s (%s) is sent as %s, refused: %s', (name, type, kind, blocked) => {
  expect(attachmentKind({ name, type })).toBe(kind);
  expect(blockedAttachment({ name, type })).toBe(blocked);
});
