import { File, FileArchive, FileSpreadsheet, FileText, X } from 'lucide-react';
import { useEffect, useState } from 'react';
import { attachmentKind } from '../../../shared/messages/attachments.ts';
import { formatBytes } from '../../format/bytes.ts';
import type { OutgoingAttachment } from '../../sending/deliver.ts';
import { IconButton } from '../../ui/button.tsx';
import { LatinText } from '../../ui/latin-text.tsx';
import styles from './attachment-chip.module.css';

const icons = {
  xls: FileSpreadsheet,
  xlsx: FileSpreadsheet,
  csv: FileSpreadsheet,
  zip: FileArchive,
  rar: FileArchive,
  '7z': FileArchive,
  pdf: FileText,
  doc: FileText,
  docx: FileText,
  txt: FileText,
};

const progressTexts = { sending: '正在上传并发送…', waiting: '等待发送' };

interface AttachmentChipProps {
  item: OutgoingAttachment;
  busy: boolean;
  /** Of a file that the user has sent. */
  progress: 'sending' | 'waiting' | undefined;
  retention: string;
  onRemove: () => void;
}

/** A file that waits to be sent. */
export function AttachmentChip({ item, busy, progress, retention, onRemove }: AttachmentChipProps) {
  const { file, error, retained } = item;
  const extension = /\.([^.]+)$/.exec(file.name)?.[1] ?? '';
  const idle = retained ? '已保留在发送队列，可重试' : error ? '发送失败，可重试' : retention;
  const status = progress ? progressTexts[progress] : idle;
  return (
    <li className={styles.chip} data-failed={(error && !progress) || undefined}>
      <Preview file={file} extension={extension} />
      <div className="grow">
        <p className="clip" title={file.name}>
          <LatinText text={file.name} />
        </p>
        <p className="note clip">
          {formatBytes(file.size)} · {extension.toUpperCase() || '文件'}
        </p>
        <p className={styles.status} title={error || retention}>
          {status}
        </p>
      </div>
      <IconButton size="small" label={`移除附件 ${file.name}`} disabled={busy} onClick={onRemove}>
        <X />
      </IconButton>
    </li>
  );
}

function Preview({ file, extension }: { file: File; extension: string }) {
  const kind = attachmentKind(file);
  const address = useObjectUrl(kind === 'file' ? undefined : file);
  if (kind === 'file') {
    const Icon = Object.entries(icons).find(([known]) => known === extension.toLowerCase())?.[1] ?? File;
    return <Icon className={styles.icon} size={20} />;
  }
  if (kind === 'image') return <img className={styles.picture} src={address} alt="" />;
  return <video className={styles.picture} src={address} muted preload="metadata" />;
}

/** An address under which the page can show the file; it ends with the component. */
function useObjectUrl(file: File | undefined): string | undefined {
  const [address, setAddress] = useState<string>();
  useEffect(() => {
    if (!file) return;
    const made = URL.createObjectURL(file);
    setAddress(made);
    return () => URL.revokeObjectURL(made);
  }, [file]);
  return address;
}
