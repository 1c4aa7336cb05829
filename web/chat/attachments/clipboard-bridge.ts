/** What the user copied in the system's file manager; the desktop shell reads it for the page. */
interface ClipboardFiles {
  files: { name: string; bytes: Uint8Array<ArrayBuffer>; lastModified: number }[];
  errors: string[];
}

declare global {
  interface Window {
    /** Absent in a plain browser. */
    vornClipboard?: { hasFiles: () => boolean; readFiles: () => Promise<ClipboardFiles> };
  }
}

export function hasCopiedFiles(): boolean {
  return window.vornClipboard?.hasFiles() ?? false;
}

export async function readCopiedFiles(): Promise<{ files: File[]; errors: string[] }> {
  try {
    const copied = await window.vornClipboard?.readFiles();
    const files = (copied?.files ?? []).map(
      ({ name, bytes, lastModified }) => new File([bytes], name, { lastModified }),
    );
    return { files, errors: copied?.errors ?? [] };
  } catch {
    return { files: [], errors: ['读取剪贴板文件失败，请重新复制文件后重试'] };
  }
}
