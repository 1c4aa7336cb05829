import {
  blockedAttachment,
  imageTypeByName,
  MEDIA_UPLOAD_LIMIT_BYTES,
} from '../../../shared/messages/attachments.ts';

/** How many files go out with one send. */
export const MAX_ATTACHMENTS = 6;

/** Takes the files that can be sent, and gives each of the others its reason. */
export function validateAttachments(
  files: readonly File[],
  pendingCount: number,
): { files: File[]; errors: string[] } {
  const accepted: File[] = [];
  const errors = new Set<string>();
  for (const file of files) {
    const refusal = refusalOf(file);
    if (refusal) {
      errors.add(`${file.name}：${refusal}`);
    } else if (pendingCount + accepted.length >= MAX_ATTACHMENTS) {
      errors.add(`最多添加 ${MAX_ATTACHMENTS} 个附件，请先移除后再添加`);
      break;
    } else {
      accepted.push(withImageType(file));
    }
  }
  return { files: accepted, errors: [...errors] };
}

function refusalOf(file: File): string | undefined {
  if (file.size > MEDIA_UPLOAD_LIMIT_BYTES) return '文件超过 25 MB';
  if (file.size === 0) return '文件为空，无法发送';
  return blockedAttachment(file) ? '该文件类型不允许发送' : undefined;
}

/** Clipboards hand pictures over without a type, and the server takes no picture without one. */
function withImageType(file: File): File {
  const type = file.type || imageTypeByName(file.name);
  if (!type || file.type) return file;
  return new File([file], file.name, { type, lastModified: file.lastModified });
}
