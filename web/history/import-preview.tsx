import type { DuplicatePolicy, HistoryImportPreview } from '../../shared/history/history-records.ts';
import { bringIntoSight } from '../ui/bring-into-sight.ts';
import { Button } from '../ui/button.tsx';
import { Field, Fields } from '../ui/field.tsx';
import { Select } from '../ui/select.tsx';
import styles from './import-preview.module.css';
import type { ChatExportImportSession, ImportState } from './import-session.ts';

interface ImportPreviewProps {
  session: ChatExportImportSession;
  state: ImportState;
  preview: HistoryImportPreview;
}

/** What the file holds, and what only the user can know about it. */
export function ImportPreview({ session, state, preview }: ImportPreviewProps) {
  const { participants, selfName, customerNames, identityConfirmed, mappingConfirmed } = preview;
  const { targets, targetConversationId = null, duplicateCandidates, duplicatePolicy } = preview;
  const { busy, target, result } = state;
  const isBusy = busy !== '';
  const needsTarget = customerNames.length > 1 && selfName !== null;
  const isDecided =
    identityConfirmed &&
    mappingConfirmed &&
    (duplicateCandidates === 0 || duplicatePolicy) &&
    (!needsTarget || target);

  return (
    <section ref={bringIntoSight} className="stack" aria-label="聊天记录解析预览">
      <Summary preview={preview} />
      <Fields size="wide">
        <Field label="哪位参与者是本人">
          <Select
            aria-label="文件中的本人"
            // By place: a participant can have any name. Nobody stands at -1.
            value={identityConfirmed ? participants.indexOf(selfName ?? '') : ''}
            disabled={isBusy}
            onChange={(event) => session.identify(participants[Number(event.target.value)] ?? null)}
          >
            <option value="" disabled>
              请明确选择本人身份
            </option>
            {participants.map((name, place) => (
              <option key={name} value={place}>
                {name}
              </option>
            ))}
            <option value={-1}>文件不含本人消息（全部为客户消息）</option>
          </Select>
        </Field>
        {needsTarget && (
          <Field label="本人消息归入哪个对话">
            <Select
              aria-label="本人消息对应客户"
              value={target}
              onChange={(event) => session.update({ target: event.target.value })}
            >
              <option value="">请选择客户，避免把消息放错会话</option>
              {customerNames.map((name) => (
                <option key={name}>{name}</option>
              ))}
            </Select>
          </Field>
        )}
        <Field label="导入会话映射（必须确认，不按同名合并）">
          <Select
            aria-label="导入目标会话"
            value={mappingConfirmed ? (targetConversationId ?? 'new') : ''}
            disabled={isBusy}
            onChange={({ target: { value } }) => session.map(value === 'new' ? null : value)}
          >
            <option value="" disabled>
              请选择新建或已有会话
            </option>
            <option value="new">新建独立导入会话</option>
            {targets.map(({ id, name }) => (
              <option key={id} value={id}>
                {name} · {id.slice(0, 8)}
              </option>
            ))}
          </Select>
        </Field>
      </Fields>
      <p className="note">
        附件 {preview.attachmentCount} 项；缺失 {preview.missingAttachments.length} 项；重复候选{' '}
        {duplicateCandidates} 条。历史覆盖默认不完整，不用于推算客户沉默。
      </p>
      {duplicateCandidates > 0 && (
        <Field label="重复候选处理（同时间、发送人、全文匹配；同一文件记录自动去重）">
          <Select
            aria-label="重复候选处理"
            value={duplicatePolicy ?? ''}
            disabled={isBusy}
            onChange={(event) => session.map(targetConversationId, event.target.value as DuplicatePolicy)}
          >
            <option value="" disabled>
              请核对后选择
            </option>
            <option value="keep">保留候选，可能是真实重复来信</option>
            <option value="skip">跳过匹配的已有记录</option>
          </Select>
        </Field>
      )}
      <Sample preview={preview} />
      <div>
        <Button
          kind="primary"
          busy={busy === 'importing'}
          disabled={isBusy || result !== undefined || !isDecided}
          onClick={() => session.confirm()}
        >
          {result ? '本轮已结束；重试请重新选择文件' : '确认导入'}
        </Button>
      </div>
    </section>
  );
}

function Summary({ preview }: { preview: HistoryImportPreview }) {
  const { identityConfirmed, conversationCount, messageCount, timeZone } = preview;
  const time = timeIn(timeZone);
  return (
    <div>
      <p className="strong">
        {identityConfirmed ? `${conversationCount} 个会话` : '待确认本人 · 确认身份后计算会话'} ·{' '}
        {messageCount} 条消息
      </p>
      <p className="note">
        未识别 {preview.unrecognizedLines} 行 · 系统消息已跳过 {preview.systemLines} 行
      </p>
      <p className="note">
        时间范围：{time(preview.firstMessageAt)} 至 {time(preview.lastMessageAt)}（{timeZone}）
      </p>
    </div>
  );
}

function Sample({ preview }: { preview: HistoryImportPreview }) {
  const time = timeIn(preview.timeZone);
  return (
    <div className="stack" data-gap="tight">
      <h3 className="note">前 5 条样例</h3>
      <ol className={styles.sample}>
        {preview.sample.map(({ sender, occurredAt, body }, place) => (
          <li key={place} className={styles.message}>
            <span className="strong clip" title={sender}>
              {sender}
            </span>
            <p className={`${styles.text} two-lines`} dir="auto">
              {body}
            </p>
            <time className="note">{time(occurredAt)}</time>
          </li>
        ))}
      </ol>
    </div>
  );
}

/** Writes times as the phone showed them, wherever this computer is. */
function timeIn(timeZone: string): (instant: string | null) => string {
  const format = new Intl.DateTimeFormat('zh-CN', {
    dateStyle: 'short',
    timeStyle: 'medium',
    hourCycle: 'h23',
    timeZone,
  });
  return (instant) => (instant ? format.format(new Date(instant)) : '—');
}
