import type { UpdateStatus } from '../../shared/operations/update-status.ts';
import { Button, ExternalLink } from '../ui/button.tsx';
import { Modal } from '../ui/modal.tsx';
import { Remark } from '../ui/notes.tsx';
import { NoteList } from './note-list.tsx';

interface UpdateNotesDialogProps {
  result: UpdateStatus;
  onClose: () => void;
  onSkip?: () => void;
}

/** What a new version brings, and where its installer is. Nothing installs itself. */
export function UpdateNotesDialog({ result: { manifest }, onClose, onSkip }: UpdateNotesDialogProps) {
  if (!manifest) return null;
  const { version, notes, url, mandatory } = manifest;
  return (
    <Modal
      title={`更新内容 ${version}`}
      onClose={onClose}
      actions={
        <>
          {onSkip && (
            <Button disabled={mandatory} title={mandatory ? '此版本必须更新' : undefined} onClick={onSkip}>
              跳过此版本
            </Button>
          )}
          <ExternalLink form="button" kind="primary" href={url}>
            下载安装包
          </ExternalLink>
        </>
      }
    >
      <NoteList notes={notes} />
      {mandatory && <Remark tone="attention">此版本必须更新</Remark>}
      <p className="note">安装包将通过系统浏览器打开。</p>
    </Modal>
  );
}
