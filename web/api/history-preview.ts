import type { exportedChatSchema } from '../../shared/history/history-inputs.ts';
import type { DateOrder, HistoryImportPreview } from '../../shared/history/history-records.ts';
import { refusalWords } from './refusal-words.ts';
import { apiRoot, type InputOf, request, withFile } from './request.ts';

/** Uploads a chat that a phone exported. For files with one of the two usual endings the server reports no progress. */
export async function previewWhatsAppHistory(
  file: File,
  accountId: string,
  dateOrder: DateOrder,
  signal: AbortSignal,
  onProgress: (processed: number, total: number) => void,
  timeZone: string,
): Promise<HistoryImportPreview> {
  const reading = { accountId, dateOrder, timeZone } satisfies InputOf<typeof exportedChatSchema>;
  const query = new URLSearchParams(reading);
  if (/\.(txt|zip)$/i.test(file.name)) {
    return request(`/v1/imports/whatsapp-text/file?${query}`, { ...withFile(file), signal });
  }
  const response = await fetch(`${apiRoot}/v1/imports/whatsapp-text/preview?${query}`, {
    method: 'POST',
    headers: { 'content-type': 'text/plain; charset=utf-8', 'x-file-name': encodeURIComponent(file.name) },
    body: file,
    signal,
  });
  if (!response.ok) {
    throw new Error(refusalWords(await response.json().catch(() => null)) ?? '读取聊天文件失败');
  }
  if (!response.body) throw new Error('没有收到解析结果，请重试');
  return readPreview(response.body, onProgress);
}

type PreviewLine =
  | { type: 'progress'; processed: number; total: number }
  | { type: 'preview'; preview: HistoryImportPreview }
  | { type: 'error'; error: string };

/** Reads the server's lines as they come, so that progress shows while it still works. */
async function readPreview(
  body: ReadableStream<Uint8Array<ArrayBuffer>>,
  onProgress: (processed: number, total: number) => void,
): Promise<HistoryImportPreview> {
  const reader = body.pipeThrough(new TextDecoderStream()).getReader();
  let preview: HistoryImportPreview | undefined;
  let unfinished = '';
  try {
    for (let chunk = await reader.read(); !chunk.done; chunk = await reader.read()) {
      const lines = (unfinished + chunk.value).split('\n');
      unfinished = lines.pop() ?? '';
      for (const text of lines.filter((line) => line.trim())) {
        const line: PreviewLine = JSON.parse(text);
        if (line.type === 'progress') onProgress(line.processed, line.total);
        if (line.type === 'preview') preview = line.preview;
        if (line.type === 'error') throw new Error(line.error);
      }
    }
  } finally {
    // Also ends the upload's answer when a line was an error.
    await reader.cancel();
  }
  if (!preview) throw new Error('解析未完成，请重新选择文件');
  return preview;
}
