import type { Provider } from '../types.ts';

/** The parts of a browser's `File` that the rules look at; `type` is its MIME type and may be empty. */
interface AttachmentFile {
  name: string;
  type: string;
}

export const MEDIA_UPLOAD_LIMIT_BYTES = 25 * 1024 * 1024;

const imageExtensionTypes = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.gif': 'image/gif',
};

const BLOCKED_TYPE = /x-msdownload|x-executable|x-sh|x-dosexec|text\/html|image\/svg\+xml|javascript/i;
const BLOCKED_NAME = /\.(exe|dll|dmg|pkg|sh|bat|cmd|app|html?|svg|[cm]?js)$/i;

/** Whether the file could run as a program or script on the customer's device, and so is never sent. */
export function blockedAttachment(file: AttachmentFile): boolean {
  return BLOCKED_TYPE.test(file.type) || BLOCKED_NAME.test(file.name);
}

/** The MIME type of a picture by its name, for files that a clipboard hands over without one. */
export function imageTypeByName(name: string): string | undefined {
  const lowerCased = name.toLowerCase();
  return Object.entries(imageExtensionTypes).find(([extension]) => lowerCased.endsWith(extension))?.[1];
}

/** What Meta takes of each kind. It turns all else down after the upload, and says no more than that. */
const metaLimits = {
  image: {
    types: ['image/jpeg', 'image/png'],
    megabytes: 5,
    text: '官方通道只收 JPG 和 PNG 图片，最大 5 MB',
  },
  video: {
    types: ['video/mp4', 'video/3gpp'],
    megabytes: 16,
    text: '官方通道只收 MP4 和 3GP 视频，最大 16 MB',
  },
  file: {
    types: [
      'application/pdf',
      'text/plain',
      'application/msword',
      'application/vnd.ms-excel',
      'application/vnd.ms-powerpoint',
      'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
      'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
      'application/vnd.openxmlformats-officedocument.presentationml.presentation',
      ...['audio/aac', 'audio/mp4', 'audio/mpeg', 'audio/amr', 'audio/ogg', 'audio/opus'],
    ],
    megabytes: 100,
    text: '官方通道只收 PDF、Word、Excel、PPT、TXT 和音频文件',
  },
};

/** Why the account's channel would not take the file. */
export function channelRefusal(
  provider: Provider,
  { kind, type, size }: { kind: 'image' | 'video' | 'file'; type: string; size: number },
): string | undefined {
  if (provider !== 'meta') return undefined;
  const { types, megabytes, text } = metaLimits[kind];
  return types.includes(type.toLowerCase()) && size <= megabytes * 1024 * 1024 ? undefined : text;
}

export function attachmentKind(file: AttachmentFile): 'image' | 'video' | 'file' {
  if (file.type.startsWith('image/') || imageTypeByName(file.name)) return 'image';
  return file.type.startsWith('video/') ? 'video' : 'file';
}
