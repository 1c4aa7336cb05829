import { useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import type { KnowledgeCaptureSource } from '../../../shared/knowledge/knowledge.ts';
import { queries } from '../../api/query-table.ts';
import { formatLocalDateTime } from '../../format/dates.ts';
import { TextButton } from '../../ui/button.tsx';
import { Modal } from '../../ui/modal.tsx';
import { AlertLine, StatusLine } from '../../ui/notes.tsx';
import styles from './knowledge.module.css';

/** Leads from a sentence in the knowledge base to the draft that it was taken from. */
export function DraftSourceDialog({ captureId }: { captureId: string }) {
  const [open, setOpen] = useState(false);
  const { data: capture, error } = useQuery(queries.knowledgeSource(open ? captureId : undefined));
  return (
    <>
      <TextButton onClick={() => setOpen(true)}>查看原文</TextButton>
      {open && (
        <Modal title="采纳原文" width="large" onClose={() => setOpen(false)}>
          {capture && (
            <>
              <p className="note">
                {capture.source.customer} · {formatLocalDateTime(capture.source.capturedAt)}
              </p>
              <p className={styles.original}>{capture.originalText}</p>
              <p className="note">来源：AI 草稿 · {subjectsOf(capture.source)}</p>
            </>
          )}
          {!capture && error && <AlertLine>{error.message}</AlertLine>}
          {!capture && !error && <StatusLine busy>正在读取原文…</StatusLine>}
        </Modal>
      )}
    </>
  );
}

/** The products and quotations that the draft spoke of. */
export function subjectsOf({ products, quoteNumbers }: KnowledgeCaptureSource): string {
  return `${products.map(({ model }) => model).join(' / ')} ${quoteNumbers.join(' / ')}`.trim();
}
