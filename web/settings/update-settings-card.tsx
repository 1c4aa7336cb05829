import { useMutation, useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import {
  type OperationSettings,
  operationSettingsSchema,
} from '../../shared/operations/operation-settings.ts';
import { releaseInfo } from '../../shared/operations/release-info.ts';
import { apiClient } from '../api/api-client.ts';
import { latestFailure } from '../api/latest-failure.ts';
import { queryClient } from '../api/query-client.ts';
import { queryKeys } from '../api/query-keys.ts';
import { queries } from '../api/query-table.ts';
import { changeLatest } from '../editing/merge-changes.ts';
import { useRecordForm } from '../editing/use-record-form.ts';
import { NoteList } from '../notices/note-list.tsx';
import { UpdateNotesDialog } from '../notices/update-notes-dialog.tsx';
import { useSendQueue } from '../notices/use-send-queue.ts';
import { Button } from '../ui/button.tsx';
import { Card, CardBody } from '../ui/card.tsx';
import { Field, Input } from '../ui/field.tsx';
import { Fold } from '../ui/fold.tsx';
import { LatinText } from '../ui/latin-text.tsx';
import { Modal } from '../ui/modal.tsx';
import { AlertLine, StatusLine } from '../ui/notes.tsx';

const noFeed =
  '尚未建立在线更新渠道，暂时无法检查是否有新版。本版发行说明可直接查看；收到新安装包时，请核对版本后安装，原有账号与数据会继续沿用。';

const usual = operationSettingsSchema.parse({});

/** What is installed, and whether there is something newer. Where that is asked is the owner's choice. */
export function UpdateSettingsCard() {
  const { data: sendQueue } = useSendQueue();
  const { data: status } = useQuery(queries.applicationUpdate);
  const [shown, setShown] = useState<'release' | 'update'>();
  const form = useRecordForm({
    stored: sendQueue?.settings ?? usual,
    fieldsOf: ({ updateFeedUrl }: OperationSettings) => ({ updateFeedUrl }),
    read: async () => (await apiClient.operationStatus()).settings,
    async save(typed, settings) {
      const { data: checked, error: refusal } = operationSettingsSchema.safeParse({ ...settings, ...typed });
      if (!checked) throw new Error(refusal.issues[0]?.message);
      return apiClient.saveOperationSettings(changeLatest(settings, checked));
    },
    async refresh() {
      await Promise.all([
        queryClient.invalidateQueries({ queryKey: queryKeys.sendQueue }),
        queryClient.invalidateQueries({ queryKey: queryKeys.applicationUpdate }),
      ]);
    },
  });
  const { updateFeedUrl } = form.data;
  const hasFeed = updateFeedUrl.trim() !== '';

  const check = useMutation({
    mutationFn: async () => {
      if (form.dirty) await form.submitted(form.data);
      return apiClient.checkUpdate();
    },
    onSuccess: (result) => queryClient.setQueryData(queryKeys.applicationUpdate, result),
  });
  const isBusy = !sendQueue || form.busy || check.isPending;
  const error = latestFailure(form, check);

  return (
    <Card
      id="updates"
      title="应用更新"
      note={
        <>
          当前版本 <LatinText text={status?.currentVersion || releaseInfo.version} /> · {releaseInfo.channel}
        </>
      }
      actions={
        <>
          <Button onClick={() => setShown('release')}>查看本版发行说明</Button>
          {status?.state === 'available' && <Button onClick={() => setShown('update')}>查看更新内容</Button>}
          <Button
            disabled={!hasFeed || isBusy}
            title={hasFeed ? undefined : '请先取得发行方提供的可信更新源'}
            onClick={() => check.mutate()}
          >
            {check.isPending ? '正在检查…' : '检查更新'}
          </Button>
        </>
      }
    >
      <CardBody>
        {!hasFeed && <StatusLine>{noFeed}</StatusLine>}
        {hasFeed && status?.state === 'error' && <AlertLine>{status.message}</AlertLine>}
        {hasFeed && status && status.state !== 'error' && <StatusLine>{status.message}</StatusLine>}
        <Fold title="高级：更新源设置">
          <Field
            label="版本清单地址"
            hint="只填写可信发行方提供的地址；留空时关闭更新检查。配置后启动 30 秒检查一次，此后每 24 小时检查。"
          >
            <Input
              type="url"
              placeholder="填写发行方提供的 HTTPS 清单地址"
              value={updateFeedUrl}
              onChange={(event) => form.edit({ updateFeedUrl: event.target.value })}
            />
          </Field>
          <div className="row">
            <Button disabled={isBusy} onClick={() => form.submit(form.data)}>
              保存更新设置
            </Button>
            {form.isSaved && <StatusLine tone="good">已保存</StatusLine>}
          </div>
        </Fold>
        {error && <AlertLine>{error.message}</AlertLine>}
      </CardBody>
      {shown === 'update' && status && (
        <UpdateNotesDialog result={status} onClose={() => setShown(undefined)} />
      )}
      {shown === 'release' && <ReleaseNotes onClose={() => setShown(undefined)} />}
    </Card>
  );
}

function ReleaseNotes({ onClose }: { onClose: () => void }) {
  const { version, date, channel, notes } = releaseInfo;
  return (
    <Modal title={`Quorvel ${version} · 发行说明`} onClose={onClose}>
      <p className="soft">
        {date} · {channel}
      </p>
      <NoteList notes={notes} />
      <p className="note">
        此说明随安装包提供，不表示已联网核对最新版本。反馈问题时，请附版本号、操作步骤和错误提示。
      </p>
    </Modal>
  );
}
