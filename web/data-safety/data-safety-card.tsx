/*
 * Shows the backup card and the migration card, and starts the operations of the desktop program
 * behind them. They all go through one `run`, so progress, note and error belong to the latest
 * operation, and the buttons of these cards lock while it works. Stored settings and backups come
 * from the shared status query, and what the user edits lies over them until it is saved. A
 * restore takes two steps: the bridge confirms a backup or package first, and the dialog that
 * opens then sends the restore itself.
 */
import { DatabaseBackup, Download, RotateCw, Upload } from 'lucide-react';
import { useState } from 'react';
import type {
  BackupRecord,
  BackupResult,
  DataBridge,
  OmittedRecords,
  OperationEnd,
} from '../../shared/data-safety/data-bridge.ts';
import { queryClient } from '../api/query-client.ts';
import { queryKeys } from '../api/query-keys.ts';
import { formatMegabytes } from '../format/bytes.ts';
import { formatLocalDateTime } from '../format/dates.ts';
import { bringIntoSight } from '../ui/bring-into-sight.ts';
import { Button } from '../ui/button.tsx';
import { Card, CardBody, ListRow, RowText } from '../ui/card.tsx';
import { LatinText } from '../ui/latin-text.tsx';
import { AlertLine, Remark, StatusLine } from '../ui/notes.tsx';
import { Progress } from '../ui/progress.tsx';
import { type BackupPolicy, BackupPolicyForm } from './backup-policy-form.tsx';
import { RestoreDialog, type RestoreRequest } from './restore-dialog.tsx';
import { backupCanceled, useDataOperation } from './use-data-operation.ts';
import { accepted, useDataSafetyStatus } from './use-data-safety-status.ts';

type FinishedBackup = BackupResult & OperationEnd;

/** Backups of everything on this computer. Only the desktop program may work on files. */
export function DataSafetyCard() {
  // The bridge is checked here, before any hook of `DataSafety` runs, so the component below can
  // count on having one.
  if (window.vornData) return <DataSafety bridge={window.vornData} />;
  return (
    <Card id="backup" title="数据备份与恢复">
      <CardBody>
        <p className="soft">请在桌面应用中执行备份、恢复与迁移；当前浏览器不具备本机文件权限。</p>
      </CardBody>
    </Card>
  );
}

function DataSafety({ bridge }: { bridge: DataBridge }) {
  const { data: status, error: statusError } = useDataSafetyStatus();
  const { run: start, isBusy, error, progress, note } = useDataOperation();
  const [finished, setFinished] = useState<FinishedBackup>();
  // Holds only the fields that were touched. If just the folder was changed, the retention still
  // follows whatever the next status says.
  const [edited, setEdited] = useState<Partial<BackupPolicy>>({});
  const [request, setRequest] = useState<RestoreRequest>();
  // Unlike `finished`, this is not cleared by the next operation: it stays on screen until another
  // restore succeeds and sets it anew.
  const [omitted, setOmitted] = useState<OmittedRecords>();

  // Retention is text here, so that it compares with the edited value: with 7 stored, an edit to
  // '14' is unsaved, and one back to '7' no longer is.
  const saved = { directory: status?.directory ?? '', retention: String(status?.retention ?? 7) };
  const policy = { ...saved, ...edited };
  // Without a status there is nothing to compare with, so nothing counts as unsaved yet.
  const isUnsaved =
    status !== undefined && (policy.directory !== saved.directory || policy.retention !== saved.retention);
  const needsRestart = status?.restartRequired === true;
  // Once a restore waits for the restart, the operations are locked as well. The restart button
  // heeds `isBusy` alone, or there would be no way out.
  const isLocked = isBusy || needsRestart;
  // The failed operation comes first, then a failed reading of the status, then the error that the
  // status itself reports.
  const failure = error?.message ?? statusError?.message ?? status?.lastBackupError;

  // Takes away the result of the last backup before anything else starts, so that it never stands
  // beside the outcome of another operation. It goes even if the new one is cancelled.
  const run: typeof start = (...operation) => {
    setFinished(undefined);
    start(...operation);
  };
  // Builds on the current edits and not on those of the last render: a chosen folder arrives only
  // after an await.
  const change = (part: Partial<BackupPolicy>) => setEdited((current) => ({ ...current, ...part }));

  function savePolicy() {
    const input = { directory: policy.directory, retention: Number(policy.retention) };
    // The answer goes into the cache before the edits are dropped. The other way round, the form
    // would fall back to the old settings until the status is read again. After a failure neither
    // happens, and the edits stay.
    run(
      () => bridge.saveSettings(input),
      (answer) => {
        queryClient.setQueryData(queryKeys.dataSafety, answer);
        setEdited({});
      },
    );
  }

  // Backup and export differ only in the bridge method. It is handed over bare and called without
  // `this`, so it must not depend on it. These two tell of a cancelled choice; the other
  // operations pass no text and stay silent.
  const backUp = (operation: DataBridge['backup' | 'exportData']) =>
    run(operation, setFinished, backupCanceled);

  // Opens the dialog only after the bridge has answered without an error. A backup from the list
  // can only overwrite, so merging is not offered.
  function askToRestore({ path }: BackupRecord) {
    run(
      () => bridge.confirm({ kind: 'restore', path }),
      ({ createdAt }) => setRequest({ createdAt, isImport: false, mayMerge: false }),
    );
  }

  function importPackage() {
    // The second question to the bridge is part of the follow-up, so the cards stay locked through
    // both. `run` checks only the first answer for an error; this one has to pass `accepted` here.
    run(bridge.importFile, async ({ hasData }) => {
      const { createdAt } = accepted(await bridge.confirm({ kind: 'import' }));
      setRequest({ createdAt, isImport: true, mayMerge: hasData });
    });
  }

  return (
    <>
      <Card
        id="backup"
        title="数据备份与恢复"
        note="包含数据库、附件及配置，不包含日志与缓存。备份期间暂时暂停连接，完成后恢复。"
        actions={
          <Button
            kind="primary"
            disabled={isLocked || !status || isUnsaved}
            onClick={() => backUp(bridge.backup)}
          >
            <DatabaseBackup />
            立即备份
          </Button>
        }
      >
        <CardBody>
          {needsRestart && (
            <Remark tone="attention">
              <div className="spread">
                <p>
                  {status.lastBackupError
                    ? '恢复未完成，请重启应用，启动时会还原原有数据。'
                    : '恢复完成，请重启应用加载数据。'}
                </p>
                <Button size="small" disabled={isBusy} onClick={() => run(bridge.restart)}>
                  <RotateCw />
                  重启应用
                </Button>
              </div>
            </Remark>
          )}
          {omitted && <Omitted {...omitted} />}
          {failure && <AlertLine>{failure}</AlertLine>}
          {isBusy && (
            // The button may stand below a long list of backups.
            <div ref={bringIntoSight} className="stack" data-gap="tight">
              <Progress label="数据操作进度" value={progress?.percent ?? 0} max={100} />
              <StatusLine busy>
                {progress?.message || '正在准备…'} {progress?.percent ?? 0}%
              </StatusLine>
            </div>
          )}
          {note && <StatusLine>{note}</StatusLine>}
          {finished && !isBusy && <Finished backup={finished} />}
          <BackupPolicyForm
            status={status}
            policy={policy}
            onChange={change}
            isUnsaved={isUnsaved}
            isBusy={isBusy}
            isLocked={isLocked}
            onChoose={() => run(bridge.chooseDirectory, ({ directory }) => change({ directory }))}
            onSave={savePolicy}
            onOpen={() => run(bridge.openDirectory)}
          />
        </CardBody>
        {status?.records.map((record) => (
          <ListRow key={record.path}>
            <RowText>
              <p>{formatLocalDateTime(record.createdAt)}</p>
              <p className="note">
                <LatinText text={record.name} />
              </p>
              <p className="note">
                {record.source} · {formatMegabytes(record.bytes)}
                {record.origin === 'other' && ' · 来自其他电脑'}
              </p>
            </RowText>
            <Button size="small" disabled={isLocked} onClick={() => askToRestore(record)}>
              从此备份恢复
            </Button>
          </ListRow>
        ))}
        {status?.records.length === 0 && (
          <CardBody>
            <p className="soft">尚无完整备份，请先立即备份。</p>
          </CardBody>
        )}
      </Card>
      <Card
        title="换电脑迁移"
        note="导出包包含私密数据及解密密钥，请妥善保管。合并仅补入本机不存在的会话及关联消息、附件、单据，保留本机设置；新导入账号需重新登录。"
      >
        <CardBody>
          <div className="row wrap">
            <Button disabled={isLocked} onClick={() => backUp(bridge.exportData)}>
              <Upload />
              导出全部数据
            </Button>
            <Button disabled={isLocked} onClick={importPackage}>
              <Download />
              从导出包导入
            </Button>
          </div>
        </CardBody>
      </Card>
      {request && (
        <RestoreDialog
          request={request}
          onClose={() => setRequest(undefined)}
          onConfirm={(mode) => {
            // The dialog goes before the restore starts, so the same request can't be confirmed
            // twice.
            setRequest(undefined);
            // No path is passed: which backup is meant rests on the confirmation that came before.
            // A result without omitted records also clears an older notice.
            run(
              () => bridge.restore({ mode, acknowledged: true }),
              (result) => setOmitted(result.omitted),
            );
          }}
        />
      )}
    </>
  );
}

function Finished({ backup }: { backup: FinishedBackup }) {
  // The time is shown in seconds with one decimal: 12340 ms becomes 12.3.
  const { name, path, bytes, elapsedMs } = backup;
  return (
    <StatusLine tone="good">
      已完成：{name} · {formatMegabytes(bytes)} · {(elapsedMs / 1000).toFixed(1)} 秒
      <br />
      实际完整路径：{path}
    </StatusLine>
  );
}

function Omitted({ sales, requirements }: OmittedRecords) {
  // A count of 0 or an absent one is falsy and gets filtered out: 3 sales and 0 requirements name
  // the sales alone, and two zeros show nothing at all.
  const counts = [sales && `${sales} 条销售记录`, requirements && `${requirements} 份客户需求`].filter(
    Boolean,
  );
  if (counts.length === 0) return null;
  return <StatusLine>{counts.join('、')}未合并：所属会话在备份前已永久删除。其余数据已合并。</StatusLine>;
}
