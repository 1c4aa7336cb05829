import { useMutation, useQuery } from '@tanstack/react-query';
import { Download, Plus, Upload } from 'lucide-react';
import { useState } from 'react';
import {
  type KnowledgeEntry,
  knowledgeKinds,
  knowledgeLabel,
  knowledgeSays,
} from '../../../shared/knowledge/knowledge.ts';
import { apiClient } from '../../api/api-client.ts';
import { queries } from '../../api/query-table.ts';
import { usePolling } from '../../api/use-polling.ts';
import { downloadJson } from '../../format/download.ts';
import { KnowledgeEntryDetail } from '../../panels/knowledge/knowledge-entry-detail.tsx';
import { KnowledgeReviewQueue } from '../../panels/knowledge/review-queue.tsx';
import { Button } from '../../ui/button.tsx';
import { Card, CardBody } from '../../ui/card.tsx';
import { SearchField } from '../../ui/field.tsx';
import { Modal } from '../../ui/modal.tsx';
import { AlertLine, StatusLine } from '../../ui/notes.tsx';
import { LoadError } from '../../ui/placeholders.tsx';
import { Tabs } from '../../ui/tabs.tsx';
import { KnowledgeEditorDialog } from './knowledge-editor-dialog.tsx';
import { KnowledgeImportDialog } from './knowledge-import-dialog.tsx';
import { type KnowledgeKind, kindLabels } from './knowledge-labels.ts';
import { KnowledgeList } from './knowledge-list.tsx';

/** All that the owner knows, to look up, correct and add to. */
export function KnowledgePage() {
  const reading = { ...queries.knowledge, refetchInterval: usePolling(15_000) };
  const { data: entries, error, refetch, isFetching } = useQuery(reading);
  const [kind, setKind] = useState<KnowledgeKind>('term');
  const [search, setSearch] = useState('');
  const [opened, setOpened] = useState<KnowledgeEntry>();
  const [edited, setEdited] = useState<KnowledgeEntry | 'new'>();
  const [isImporting, setImporting] = useState(false);
  const [answer, setAnswer] = useState('');
  const exporting = useMutation({
    mutationFn: apiClient.exportKnowledge,
    onSuccess(content) {
      downloadJson(content, 'vorn-knowledge.json');
      setAnswer('已导出当前账号的全部有效条目与停用条目');
    },
  });
  const sorted = entries?.filter(({ review }) => review.status !== 'pending');
  const text = search.trim().toLowerCase();
  const shown = sorted?.filter((entry) => entry.data.kind === kind && knowledgeSays(entry, text)) ?? [];
  const countOf = (one: KnowledgeKind) => sorted?.filter(({ data }) => data.kind === one).length ?? '—';

  return (
    <>
      <KnowledgeReviewQueue />
      <Card
        title="让经验随时可查"
        note="通用知识、阶段清单与真实案例。引用前请核对当前交易条件。"
        actions={
          <>
            <Button onClick={() => setImporting(true)}>
              <Upload />
              导入
            </Button>
            <Button busy={exporting.isPending} onClick={() => exporting.mutate()}>
              <Download />
              导出 JSON
            </Button>
            <Button kind="primary" onClick={() => setEdited('new')}>
              <Plus />
              新增{kindLabels[kind]}
            </Button>
          </>
        }
      >
        <CardBody>
          {answer && <StatusLine tone="good">{answer}</StatusLine>}
          {exporting.error && <AlertLine>{exporting.error.message}</AlertLine>}
          <Tabs
            label="知识类型"
            value={kind}
            onChange={(chosen) => {
              setKind(chosen);
              setSearch('');
            }}
            tabs={knowledgeKinds.map((one) => ({ value: one, label: `${kindLabels[one]} ${countOf(one)}` }))}
          >
            <div className="stack">
              <SearchField
                label="搜索知识"
                placeholder="搜索缩写、中文或场景，如 FOB、付款、验货"
                value={search}
                onChange={setSearch}
              />
              <p className="note">
                标为常用后置顶；停用后不参与 AI 检索；场景 SOP 仅供手动参考，AI
                不检索，也不自动遵循。修改通用知识只影响当前账号。
              </p>
              {error && (
                <LoadError
                  message={error.message}
                  retryLabel="重试读取"
                  busy={isFetching}
                  onRetry={refetch}
                />
              )}
              {!entries && !error && <StatusLine busy>正在读取知识库…</StatusLine>}
              {entries && shown.length === 0 && <p className="soft">没有匹配条目，可调整搜索或新增。</p>}
              <KnowledgeList entries={shown} onOpen={setOpened} onEdit={setEdited} />
            </div>
          </Tabs>
        </CardBody>
      </Card>
      {opened && (
        <Modal title={knowledgeLabel(opened.data)} width="large" onClose={() => setOpened(undefined)}>
          <KnowledgeEntryDetail entry={opened} />
        </Modal>
      )}
      {edited && (
        <KnowledgeEditorDialog
          kind={edited === 'new' ? kind : edited.data.kind}
          entry={edited === 'new' ? undefined : (entries?.find(({ id }) => id === edited.id) ?? edited)}
          onClose={() => setEdited(undefined)}
        />
      )}
      {isImporting && (
        <KnowledgeImportDialog
          kind={kind}
          onImported={(done) => {
            setImporting(false);
            setAnswer(done);
          }}
          onClose={() => setImporting(false)}
        />
      )}
    </>
  );
}
