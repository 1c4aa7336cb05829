import { useState } from 'react';
import type { DataHealthIssue, DataHealthReport } from '../../shared/data-health/check-data.ts';
import type { BackupResult } from '../../shared/data-safety/data-bridge.ts';
import { backupCanceled, useDataOperation } from '../data-safety/use-data-operation.ts';
import { formatMegabytes } from '../format/bytes.ts';
import { formatLocalDateTime } from '../format/dates.ts';
import { useShell } from '../shell/shell-context.ts';
import { Badge } from '../ui/badge.tsx';
import { Button } from '../ui/button.tsx';
import { Card, CardBody, ListRow, RowText } from '../ui/card.tsx';
import { AlertLine, StatusLine } from '../ui/notes.tsx';
import { openHealthAction } from './health-action.ts';
import { useHealthCheck } from './use-health-check.ts';

/** Says what will get in the way of a correct quotation, and leads to it. */
export function DataHealthCard() {
  const shell = useShell();
  const { report, backups, isChecking, error, checkAgain } = useHealthCheck();
  const { run, isBusy, error: backupError, note } = useDataOperation();
  const [backup, setBackup] = useState<BackupResult>();
  const bridge = window.vornData;
  const { data: status } = backups;
  const mayBackUp = status && !status.busy && !status.restartRequired && !backups.error;

  return (
    <Card
      id="data-health"
      title="资料体检"
      note="只检查资料，不会替你改。先补齐，报价时更省心。"
      actions={
        <Button size="small" busy={isChecking} onClick={checkAgain}>
          {isChecking ? '正在检查…' : '重新体检'}
        </Button>
      }
    >
      <CardBody>
        {error && (
          <AlertLine>本次体检没有完成：{error.message}。请重试，当前结果不能作为完整结论。</AlertLine>
        )}
        {!report && !error && <StatusLine busy>正在检查产品、客户、报价和备份…</StatusLine>}
        {report && (
          <p className="row wrap">
            <Badge tone={report.serious > 0 ? 'bad' : undefined}>严重 {report.serious} 项</Badge>
            <Badge tone={report.advice > 0 ? 'attention' : undefined}>建议 {report.advice} 项</Badge>
            <span className="note">上次体检：{formatLocalDateTime(report.checkedAt)}</span>
          </p>
        )}
        {report?.issues.length === 0 && !error && (
          <StatusLine tone="good">{fineWords(bridge !== undefined, status !== undefined)}</StatusLine>
        )}
        {backupError && <AlertLine>备份失败：{backupError.message}</AlertLine>}
        {note && <StatusLine>{note}</StatusLine>}
        {backup && (
          <StatusLine tone="good">
            备份完成：{backup.name} · {formatMegabytes(backup.bytes)}
          </StatusLine>
        )}
        {!bridge && <p className="note">当前浏览器无法读取本机备份记录；备份这项请在桌面应用中检查。</p>}
      </CardBody>
      {report?.issues.map((issue) => (
        <ListRow key={issue.id}>
          <Badge form="plain" tone={issue.severity === 'serious' ? 'bad' : 'attention'}>
            {issue.severity === 'serious' ? '严重' : '建议'}
          </Badge>
          <RowText>
            <h3 className="strong">
              {issue.title} · {issue.count} {units[issue.id] ?? '款'}
            </h3>
            <p className="note">{detailWords(issue, report)}</p>
          </RowText>
          {bridge && issue.action.kind === 'backup' ? (
            <Button
              size="small"
              busy={isBusy}
              disabled={!mayBackUp}
              onClick={() => run(bridge.backup, setBackup, backupCanceled)}
            >
              {isBusy ? '正在备份…' : '立即备份'}
            </Button>
          ) : (
            <Button size="small" onClick={() => openHealthAction(shell, issue.action)}>
              去补
            </Button>
          )}
        </ListRow>
      ))}
    </Card>
  );
}

const units: Record<string, string> = { lanes: '条', customers: '位', 'expired-quotes': '份', backup: '项' };

function fineWords(hasBackups: boolean, areBackupsRead: boolean): string {
  if (!hasBackups) return '已检查的资料没有发现问题，备份请在桌面应用中检查';
  return areBackupsRead ? '资料完整，没有发现问题' : '资料检查完成，正在读取备份记录…';
}

function detailWords({ id, count, details, action }: DataHealthIssue, report: DataHealthReport): string {
  const more = action.filter ? count - details.length : 0;
  const { missingPhones, missingCompanies } = report;
  return [
    ...(id === 'customers' ? [`缺电话 ${missingPhones} 位 · 缺公司名 ${missingCompanies} 位`] : []),
    ...details,
    ...(more > 0 ? [`另 ${more} 项，点「去补」查看全部`] : []),
  ].join('；');
}
