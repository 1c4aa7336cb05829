import {
  attachmentKind,
  blockedAttachment,
  channelRefusal,
  imageTypeByName,
  MEDIA_UPLOAD_LIMIT_BYTES,
} from '../../../shared/messages/attachments.ts';
import type { Provider } from '../../../shared/types.ts';

/** How many files go out with one send. */
export const MAX_ATTACHMENTS = 6;

/** Takes the files that can be sent, and gives each of the others its reason. */
export function validateAttachments(
  files: readonly File[],
  pendingCount: number,
  provider: Provider,
): { files: File[]; errors: string[] } {
  const accepted: File[] = [];
  const errors = new Set<string>();
  for (const given of files) {
    const file = withImageType(given);
    const refusal = refusalOf(file, provider);
    if (refusal) {
      errors.add(`${file.name}：${refusal}`);
    } else if (pendingCount + accepted.length >= MAX_ATTACHMENTS) {
      errors.add(`最多添加 ${MAX_ATTACHMENTS} 个附件，请先移除后再添加`);
      break;
    } else {
      accepted.push(file);
    }
  }
  return { files: accepted, errors: [...errors] };
}

function refusalOf(file: File, provider: Provider): string | undefined {
  if (file.size > MEDIA_UPLOAD_LIMIT_BYTES) return '文件超过 25 MB';
  if (file.size === 0) return '文件为空，无法发送';
  if (blockedAttachment(file)) return '该文件类型不允许发送';
  return channelRefusal(provider, { kind: attachmentKind(file), type: file.type, size: file.size });
}

/** Clipboards hand pictures over without a type, and the server takes no picture without one. */
function withImageType(file: File): File {
  const type = file.type || imageTypeByName(file.name);
  if (!type || file.type) return file;
  return new File([file], file.name, { type, lastModified: file.lastModified });
}
