import { type ClipboardEvent, type KeyboardEvent, useEffect, useEffectEvent, useRef, useState } from 'react';
import { hasCopiedFiles, readCopiedFiles } from './clipboard-bridge.ts';

/** While files are held over the zone, the browser tells of it many times a second. */
const DRAG_ENDS_AFTER_MS = 800;

interface AttachmentDropNeeds {
  enabled: boolean;
  onFiles: (files: File[], errors: string[]) => void;
  onError: (text: string) => void;
}

/** A file that is dropped beside every zone does nothing: the browser would leave the page to open it. */
function refuse(event: DragEvent): void {
  if (!event.dataTransfer || !holdsFiles(event.dataTransfer)) return;
  event.preventDefault();
  event.dataTransfer.dropEffect = 'none';
}
// Before any other handler on the page; the zones come after it.
window.addEventListener('dragover', refuse, true);
window.addEventListener('drop', refuse, true);

/** Takes files that are dropped on the zone or pasted into it. `handlers` belong on the zone. */
export function useAttachmentDrop<Zone extends HTMLElement>({
  enabled,
  onFiles,
  onError,
}: AttachmentDropNeeds) {
  const zone = useRef<Zone>(null);
  const [isDragging, setIsDragging] = useState(false);

  function add({ files, errors }: { files: File[]; errors: string[] }) {
    if (enabled) onFiles(files, errors);
    else onError('当前无法添加附件，请等待发送完成或连接账号后重试');
  }

  const onDragOver = useEffectEvent((event: DragEvent) => {
    if (!event.dataTransfer || !holdsFiles(event.dataTransfer)) return;
    const isTarget = enabled && isInside(zone.current, event.target);
    if (isTarget) event.dataTransfer.dropEffect = 'copy';
    setIsDragging(isTarget);
  });

  const onDrop = useEffectEvent((event: DragEvent) => {
    if (!event.dataTransfer || !holdsFiles(event.dataTransfer)) return;
    if (isInside(zone.current, event.target)) add(filesOf(event.dataTransfer));
  });

  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const end = () => {
      clearTimeout(timer);
      setIsDragging(false);
    };
    const over = (event: DragEvent) => {
      onDragOver(event);
      clearTimeout(timer);
      timer = setTimeout(end, DRAG_ENDS_AFTER_MS);
    };
    const drop = (event: DragEvent) => {
      end();
      onDrop(event);
    };
    window.addEventListener('dragover', over, true);
    window.addEventListener('drop', drop, true);
    return () => {
      clearTimeout(timer);
      window.removeEventListener('dragover', over, true);
      window.removeEventListener('drop', drop, true);
    };
  }, []);

  return {
    zone,
    isDragging: isDragging && enabled,
    handlers: {
      onPaste(event: ClipboardEvent) {
        const { files, errors } = filesOf(event.clipboardData);
        if (files.length + errors.length === 0 || isText(event.clipboardData)) return;
        event.preventDefault();
        add({ files, errors });
      },
      async onKeyDownCapture(event: KeyboardEvent) {
        const isPaste = event.key.toLowerCase() === 'v' && (event.ctrlKey || event.metaKey) && !event.altKey;
        if (!isPaste || !hasCopiedFiles()) return;
        event.preventDefault();
        add(enabled ? await readCopiedFiles() : { files: [], errors: [] });
      },
    },
  };
}

function isInside(zone: HTMLElement | null, target: EventTarget | null): boolean {
  return target instanceof Node && zone?.contains(target) === true;
}

function holdsFiles({ types, items, files }: DataTransfer): boolean {
  return types.includes('Files') || files.length > 0 || Array.from(items).some(({ kind }) => kind === 'file');
}

/**
 * A spreadsheet puts a picture of the cell beside its text, and tabs behind that of a merged one. A copied picture stands in the
 * HTML, and files bring none.
 */
function isText(data: DataTransfer): boolean {
  const text = data.getData('text').trim();
  return text !== '' && !text.includes('\t') && !/<img|^$/i.test(data.getData('text/html'));
}

function filesOf({ items, files }: DataTransfer): { files: File[]; errors: string[] } {
  const given = Array.from(items).filter(({ kind }) => kind === 'file');
  if (given.length === 0) return { files: Array.from(files), errors: [] };
  const isFolder = (item: DataTransferItem) => item.webkitGetAsEntry()?.isDirectory === true;
  return {
    files: given.filter((item) => !isFolder(item)).flatMap((item) => item.getAsFile() ?? []),
    errors: given.some(isFolder) ? ['暂不支持文件夹，请把里面的文件拖进来'] : [],
  };
}
