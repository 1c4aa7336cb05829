import type { ParsedMessage } from './parse-export.ts';

// An exported text names the files that were sent, in the phone's language: "<attached: photo.jpg>" or "photo.jpg (file
// attached)".

/** The file that the message brought, by the name that the text gives. */
export function attachmentName(body: string): string | undefined {
  const mark = /<(?:attached|附件|已附加)[:：]/i.exec(body);
  const start = mark ? mark.index + mark[0].length : body.length;
  const end = body.indexOf('>', start);
  const name =
    end < 0 ? /^(.+?)\((?:file attached|(?:文件)?附件|附件檔案)\)/im.exec(body)?.[1] : body.slice(start, end);
  // Phones put a mark before the name, which keeps it readable between texts that run from right to left.
  return name?.replace(/^[\s\u200e\u200f]+/, '').trim() || undefined;
}

/** Stands for a file that the export left out. iPhones say after a mark what it was: "image omitted" or "照片已忽略". */
const leftOut =
  /<(?:media omitted|媒体文件已省略|省略多媒体文件|省略影音内容|忽略多媒體檔)>|\u200e[^\u200e\n]{2,20}(?: omitted|已被?(?:忽略|省略|略去))$/i;

export function bringsFile(body: string): boolean {
  return attachmentName(body) !== undefined || leftOut.test(body);
}

/** As what a channel would have stored it. */
export function kindOfFile(name: string): 'image' | 'video' | 'audio' | 'file' {
  if (/\.(?:jpe?g|png|webp|gif|heic)$/i.test(name)) return 'image';
  if (/\.(?:mp4|3gp|mov)$/i.test(name)) return 'video';
  return /\.(?:opus|ogg|m4a|mp3|aac|amr)$/i.test(name) ? 'audio' : 'file';
}

/** Finds a named file among those of the archive, which may lie in a folder. */
export function attachmentFinder(
  attachments: ReadonlyMap<string, Buffer>,
): (name: string) => string | undefined {
  const pathsByName = Map.groupBy(attachments.keys(), (path) => path.slice(path.lastIndexOf('/') + 1));
  return (name) => {
    if (attachments.has(name)) return name;
    const [path, ...others] = pathsByName.get(name) ?? [];
    return others.length === 0 ? path : undefined;
  };
}

/** What the chat mentions and the archive lacks. */
export function missingAttachments(
  messages: readonly ParsedMessage[],
  attachments: ReadonlyMap<string, Buffer>,
): string[] {
  const find = attachmentFinder(attachments);
  const missing = new Set<string>();
  for (const { body } of messages) {
    const name = attachmentName(body);
    if (name && !find(name)) missing.add(name);
    else if (leftOut.test(body)) missing.add('未包含的媒体');
  }
  return [...missing];
}
