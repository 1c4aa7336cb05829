import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { apiClient } from '../../api/api-client.ts';
import { refreshKnowledge } from '../../api/refresh.ts';
import { Button } from '../../ui/button.tsx';
import { Field, Input } from '../../ui/field.tsx';
import { Modal } from '../../ui/modal.tsx';
import { AlertLine } from '../../ui/notes.tsx';
import { parseTags } from './parse-tags.ts';

interface CaptureTagsDialogProps {
  entryId: string;
  onSaved: () => void;
  onClose: () => void;
}

/** Tags for what was kept of an adopted draft. It stays open when the notice is gone. */
export function CaptureTagsDialog({ entryId, onSaved, onClose }: CaptureTagsDialogProps) {
  const [tags, setTags] = useState('');
  const save = useMutation({
    mutationFn: () => apiClient.batchKnowledge({ ids: [entryId], action: 'tags', tags: parseTags(tags) }),
    async onSuccess() {
      onSaved();
      onClose();
      await refreshKnowledge();
    },
  });
  return (
    <Modal
      title="补充知识标签"
      locked={save.isPending}
      onClose={onClose}
      onSubmit={save.mutate}
      actions={
        <>
          <Button onClick={onClose}>取消</Button>
          <Button type="submit" kind="primary" busy={save.isPending} disabled={!tags.trim()}>
            保存标签
          </Button>
        </>
      }
    >
      <Field label="标签（用逗号分隔）" hint="补充标签后仍需在知识库的待整理队列确认。">
        <Input
          autoFocus
          aria-label="收录知识标签"
          maxLength={800}
          value={tags}
          onChange={({ target }) => setTags(target.value)}
        />
      </Field>
      {save.error && <AlertLine>{save.error.message}</AlertLine>}
    </Modal>
  );
}
