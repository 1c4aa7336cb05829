import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import type { TradeDocument } from '../../../shared/documents/document-types.ts';
import { latestFailure } from '../../api/latest-failure.ts';
import { useOpenConversation } from '../../shell/use-open-conversation.ts';
import { Button, TextButton } from '../../ui/button.tsx';
import { Field, Input } from '../../ui/field.tsx';
import { AlertLine } from '../../ui/notes.tsx';
import styles from './document-editor.module.css';
import type { DocumentEditing } from './use-document-editing.ts';

/** Fewer characters tell nobody what was looked at. */
const LEAST_NOTE = 10;

interface UnconfirmedSendPanelProps {
  document: TradeDocument;
  verify: DocumentEditing['verify'];
  onLeave: () => void;
}

/** After a send that may have reached the customer: only a look into the chat tells, and it is put on record. */
export function UnconfirmedSendPanel({ document, verify, onLeave }: UnconfirmedSendPanelProps) {
  const { number, messageId, sendAttempt, conversationId } = document;
  const [note, setNote] = useState('');
  const openConversation = useOpenConversation();
  const open = useMutation({
    mutationFn: () => openConversation(conversationId, messageId ?? undefined),
    onSuccess: onLeave,
  });
  const isShort = note.trim().length < LEAST_NOTE;
  const error = latestFailure(verify, open);
  return (
    <section className={styles.panel} aria-label="请先核对原发送">
      <h3 className="heading">请先核对原发送</h3>
      <p>
        原聊天的摘要和 PDF 可能已部分或全部送达。请在聊天中按单据编号 {number}{' '}
        核查；仅在两者均未发出时解锁重试。
      </p>
      <p className="note">
        发送记录：{messageId ?? '未获得消息编号'} · 尝试 {sendAttempt?.id ?? '历史记录'}
      </p>
      <p>
        <TextButton disabled={open.isPending} onClick={() => open.mutate()}>
          打开原聊天
        </TextButton>
      </p>
      <Field label="核查依据" hint={isShort && `至少 ${LEAST_NOTE} 个字`}>
        <Input maxLength={1000} value={note} onChange={({ target }) => setNote(target.value)} />
      </Field>
      <div>
        <Button busy={verify.isPending} disabled={isShort} onClick={() => verify.mutate(note)}>
          已核实摘要和 PDF 均未发出，允许重试
        </Button>
      </div>
      {error && <AlertLine>{error.message}</AlertLine>}
    </section>
  );
}
