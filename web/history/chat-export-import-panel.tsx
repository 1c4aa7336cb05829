import { useRef, useState, useSyncExternalStore } from 'react';
import type { DateOrder } from '../../shared/history/history-records.ts';
import type { Account } from '../../shared/types.ts';
import { useAttachmentDrop } from '../chat/attachments/use-attachment-drop.ts';
import { bringIntoSight } from '../ui/bring-into-sight.ts';
import { Button, TextButton } from '../ui/button.tsx';
import { DropZone } from '../ui/drop-zone.tsx';
import { Field, Fields, Input } from '../ui/field.tsx';
import { AlertLine, Remark } from '../ui/notes.tsx';
import { Progress } from '../ui/progress.tsx';
import { Select } from '../ui/select.tsx';
import { ImportPreview } from './import-preview.tsx';
import { ImportResult } from './import-result.tsx';
import { type ChatExportImportSession, chatImportSessionFor, type ImportState } from './import-session.ts';

interface ChatExportImportPanelProps {
  accounts: readonly Pick<Account, 'id' | 'name'>[];
  defaultAccountId?: string | undefined;
  /** Before a chat that was imported opens. */
  onOpenChat?: () => void;
}

/** Takes the file of a chat that a phone exported, and asks what has to be known before it is stored. */
export function ChatExportImportPanel({
  accounts,
  defaultAccountId,
  onOpenChat,
}: ChatExportImportPanelProps) {
  const [chosenId, setChosenId] = useState(defaultAccountId);
  const account = accounts.find(({ id }) => id === chosenId) ?? accounts[0];
  const session = chatImportSessionFor(account?.id ?? 'unselected');
  const state = useSyncExternalStore(session.subscribe, session.snapshot);
  const { busy, dateOrder, timeZone, file, preview, result, error } = state;
  const isBusy = busy !== '';

  return (
    <div className="stack">
      <p>
        在手机 WhatsApp 里打开某个对话 → 更多 → 导出聊天，将 TXT 或含附件的 ZIP
        拖入；附件只保存在本机，不会发送。
      </p>
      <Fields size="wide">
        <Field label="导入到账号">
          <Select
            aria-label="导入聊天的账号"
            value={account?.id}
            disabled={isBusy}
            onChange={(event) => {
              session.reset();
              session.update({ file: undefined });
              setChosenId(event.target.value);
            }}
          >
            {accounts.map(({ id, name }) => (
              <option key={id} value={id}>
                {name}
              </option>
            ))}
          </Select>
        </Field>
        <Field label="日期顺序">
          <Select
            aria-label="聊天文件日期顺序"
            value={dateOrder}
            disabled={isBusy}
            onChange={(event) => {
              const order = event.target.value as DateOrder;
              session.update({ dateOrder: order });
              if (file) session.parse(file);
            }}
          >
            <option value="dmy">日/月/年（20/11/2026）</option>
            <option value="mdy">月/日/年（11/20/26）</option>
          </Select>
        </Field>
        <Field label="手机导出时区">
          <Input
            placeholder="Asia/Shanghai"
            value={timeZone}
            disabled={isBusy}
            onChange={(event) => {
              session.update({ timeZone: event.target.value });
              session.reset();
            }}
            // Typing has put the preview away. Who only passes through the field keeps it.
            onBlur={() => file && !preview && session.parse(file)}
          />
        </Field>
      </Fields>
      <Remark>
        <p>
          请确认手机导出时的时区（默认本机时区），再从文件参与者中指定本人。账号备注「
          {account?.name ?? '未选择'}」不决定消息方向。导入不会发送消息、自动翻译或生成跟进提醒。
        </p>
        <p>
          同一文件请沿用同一时区与本人映射；旧版按 UTC
          导入的记录不会自动重写，修正后再次导入可能重复，须先人工核对。
        </p>
      </Remark>
      <FileChoice session={session} state={state} canChoose={!isBusy && account !== undefined} />
      {isBusy && <ImportProgress state={state} onCancel={() => session.cancel()} />}
      {preview && <ImportPreview session={session} state={state} preview={preview} />}
      {error && (
        <div ref={bringIntoSight}>
          <AlertLine>{error}</AlertLine>
        </div>
      )}
      {result && <ImportResult result={result} onOpenChat={onOpenChat} />}
    </div>
  );
}

interface FileChoiceProps {
  session: ChatExportImportSession;
  state: ImportState;
  canChoose: boolean;
}

function FileChoice({ session, state, canChoose }: FileChoiceProps) {
  const chooser = useRef<HTMLInputElement>(null);
  const { zone, isDragging } = useAttachmentDrop<HTMLDivElement>({
    enabled: canChoose,
    onFiles(files, refusals) {
      const [file, ...others] = files;
      // The only thing that is refused before its name is known is a folder.
      if (refusals.length > 0) session.update({ error: '请选择 TXT 或 ZIP 文件' });
      else if (!file || others.length > 0) session.update({ error: '一次请选择一个 TXT 或 ZIP' });
      else session.parse(file);
    },
    onError: () => {},
  });
  return (
    <DropZone
      ref={zone}
      over={isDragging}
      title={isDragging ? '松开即可解析聊天记录' : (state.file?.name ?? '把 TXT / ZIP 文件拖到这里')}
      note="TXT 最大 20 MB，ZIP 最大 50 MB，解压总量最多 100 MB"
    >
      <Button disabled={!canChoose} onClick={() => chooser.current?.click()}>
        选择 TXT / ZIP 文件
      </Button>
      <input
        ref={chooser}
        hidden
        type="file"
        aria-label="手机聊天记录文件"
        accept=".txt,.zip,text/plain,application/zip"
        onChange={({ target }) => {
          const [file] = target.files ?? [];
          if (file) session.parse(file);
          // The same file can be chosen again.
          target.value = '';
        }}
      />
    </DropZone>
  );
}

function ImportProgress({ state, onCancel }: { state: ImportState; onCancel: () => void }) {
  const { busy, progress } = state;
  const isImporting = busy === 'importing';
  const lines = isImporting ? undefined : progress;
  return (
    <div className="stack" data-gap="tight">
      <div className="spread note">
        <span role="status">{isImporting ? '正在导入聊天记录…' : readingWords(lines)}</span>
        <TextButton onClick={onCancel}>取消{isImporting ? '导入' : '解析'}</TextButton>
      </div>
      <Progress label={isImporting ? '导入进度' : '解析进度'} value={lines?.processed} max={lines?.total} />
    </div>
  );
}

function readingWords(lines: ImportState['progress']): string {
  if (!lines) return '正在读取聊天文件…';
  return `正在解析：${lines.processed.toLocaleString('zh-CN')} / ${lines.total.toLocaleString('zh-CN')} 行`;
}
