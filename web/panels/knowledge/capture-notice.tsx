import { useMutation } from '@tanstack/react-query';
import { Suspense, useEffect, useEffectEvent, useState } from 'react';
import type { KnowledgeCapture } from '../../../shared/knowledge/knowledge.ts';
import { apiClient } from '../../api/api-client.ts';
import { refreshKnowledge } from '../../api/refresh.ts';
import { TextButton } from '../../ui/button.tsx';
import { StatusLine } from '../../ui/notes.tsx';
import { onDemand } from '../../ui/on-demand.tsx';

const CaptureTagsDialog = onDemand(async () => (await import('./capture-tags-dialog.tsx')).CaptureTagsDialog);

const SHOWN_MS = 5000;

/** What became of the draft that was just taken into the composer. */
export interface CaptureNotice {
  /** A new one each time. */
  id: string;
  /** Null when no sentence in it was worth keeping. */
  capture: KnowledgeCapture | null;
}

interface KnowledgeCaptureNoticeProps {
  notice: CaptureNotice | undefined;
  onClear: () => void;
}

/** Says for a moment what was kept of an adopted draft, and takes it back or tags it. */
export function KnowledgeCaptureNotice({ notice, onClear }: KnowledgeCaptureNoticeProps) {
  const noticeId = notice?.id;
  const [taggedId, setTaggedId] = useState<string>();
  const [areTagsSaved, setTagsSaved] = useState(false);
  const clear = useEffectEvent(onClear);

  useEffect(() => {
    if (!noticeId) return;
    setTagsSaved(false);
    const timer = setTimeout(clear, SHOWN_MS);
    return () => clearTimeout(timer);
  }, [noticeId]);

  return (
    <>
      {notice && (
        <CaptureLine key={notice.id} capture={notice.capture} onTag={setTaggedId} onUndone={onClear} />
      )}
      {areTagsSaved && <StatusLine tone="good">标签已补充，条目仍在待整理</StatusLine>}
      {taggedId && (
        <Suspense>
          <CaptureTagsDialog
            entryId={taggedId}
            onSaved={() => setTagsSaved(true)}
            onClose={() => setTaggedId(undefined)}
          />
        </Suspense>
      )}
    </>
  );
}

interface CaptureLineProps {
  capture: KnowledgeCapture | null;
  onTag: (entryId: string) => void;
  onUndone: () => void;
}

function CaptureLine({ capture, onTag, onUndone }: CaptureLineProps) {
  const undo = useMutation({
    mutationFn: apiClient.undoKnowledgeCapture,
    async onSuccess() {
      onUndone();
      await refreshKnowledge();
    },
  });
  if (!capture) return <StatusLine>本稿没有可收录的结论句，未加入知识库</StatusLine>;
  return (
    <StatusLine>
      {capture.merged ? '与已有条目相似，已合并' : '已收录到知识库'} ·{' '}
      <TextButton onClick={() => onTag(capture.entryId)}>补充标签</TextButton> ·{' '}
      <TextButton disabled={undo.isPending} onClick={() => undo.mutate(capture.captureId)}>
        撤销
      </TextButton>
      {undo.error && ` ${undo.error.message}`}
    </StatusLine>
  );
}
