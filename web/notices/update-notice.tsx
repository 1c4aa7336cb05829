import { useQuery } from '@tanstack/react-query';
import { Download } from 'lucide-react';
import { Suspense, useEffect, useState } from 'react';
import { apiClient } from '../api/api-client.ts';
import { queryClient } from '../api/query-client.ts';
import { queryKeys } from '../api/query-keys.ts';
import { queries } from '../api/query-table.ts';
import { Button, TextButton } from '../ui/button.tsx';
import { AlertLine } from '../ui/notes.tsx';
import { Notice } from '../ui/notice.tsx';
import { onDemand } from '../ui/on-demand.tsx';
import {
  scheduleUpdateChecks,
  shouldShowUpdate,
  skippedUpdateVersion,
  skipUpdateVersion,
} from './update-checks.ts';

const UpdateNotesDialog = onDemand(async () => (await import('./update-notes-dialog.tsx')).UpdateNotesDialog);

/** Tells of a new version until the user skips it. */
export function UpdateNotice() {
  const { data: status } = useQuery({
    ...queries.applicationUpdate,
    retry: false,
  });
  const [skippedVersion, setSkippedVersion] = useState(skippedUpdateVersion);
  const [isRefused, setIsRefused] = useState(false);
  const [isReading, setIsReading] = useState(false);

  useEffect(
    () =>
      scheduleUpdateChecks(apiClient.checkUpdate, (result) =>
        queryClient.setQueryData(queryKeys.applicationUpdate, result),
      ),
    [],
  );

  if (!status?.manifest || !shouldShowUpdate(status, skippedVersion)) return null;
  const { version, mandatory } = status.manifest;

  function skip(update: NonNullable<typeof status>) {
    const isKept = skipUpdateVersion(update);
    if (isKept) setSkippedVersion(version);
    setIsRefused(!isKept);
    setIsReading(false);
  }

  const skipLabel = mandatory ? '此版本必须更新' : '跳过此版本';
  return (
    <Notice
      icon={<Download />}
      actions={
        <Button
          size="small"
          kind="plain"
          disabled={mandatory}
          title={mandatory ? skipLabel : undefined}
          onClick={() => skip(status)}
        >
          {skipLabel}
        </Button>
      }
    >
      <TextButton onClick={() => setIsReading(true)}>有新版本 {version}，查看更新内容</TextButton>
      {isRefused && <AlertLine>无法保存跳过记录，请检查本机存储是否可用</AlertLine>}
      {isReading && (
        <Suspense>
          <UpdateNotesDialog
            result={status}
            onClose={() => setIsReading(false)}
            onSkip={() => skip(status)}
          />
        </Suspense>
      )}
    </Notice>
  );
}
