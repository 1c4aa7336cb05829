import { Upload } from 'lucide-react';
import type { ReactNode, Ref } from 'react';
import styles from './drop-zone.module.css';

interface DropZoneProps {
  ref: Ref<HTMLDivElement>;
  /** Whether files are held over it. */
  over: boolean;
  title: string;
  /** Which files it takes. */
  note: string;
  /** The other way to choose a file. */
  children: ReactNode;
}

/** Where files can be dropped. */
export function DropZone({ ref, over, title, note, children }: DropZoneProps) {
  return (
    <div ref={ref} className={styles.zone} data-over={over || undefined}>
      <Upload size={20} />
      <p>{title}</p>
      <p className="note">{note}</p>
      {children}
    </div>
  );
}
