import { useMutation } from '@tanstack/react-query';
import { useRef, useState } from 'react';
import { knowledgeKinds, knowledgeLabel } from '../../../shared/knowledge/knowledge.ts';
import {
  type ImportOutcome,
  type KnowledgeMapping,
  type KnowledgePreview,
  knowledgeFieldLabels,
  knowledgeFields,
  mappedKnowledgeRows,
} from '../../../shared/knowledge/knowledge-import.ts';
import { apiClient } from '../../api/api-client.ts';
import { latestFailure } from '../../api/latest-failure.ts';
import { refreshKnowledge } from '../../api/refresh.ts';
import { Button } from '../../ui/button.tsx';
import { Field, Fields } from '../../ui/field.tsx';
import { Table } from '../../ui/lists/table.tsx';
import { Modal } from '../../ui/modal.tsx';
import { AlertLine } from '../../ui/notes.tsx';
import { Select } from '../../ui/select.tsx';
import { inPortions, type KnowledgeFile, mappingByName, readKnowledgeFile } from './knowledge-file.ts';
import { type KnowledgeKind, kindLabels, summaryOf } from './knowledge-labels.ts';

interface KnowledgeImportDialogProps {
  /** The kind that the page shows. */
  kind: KnowledgeKind;
  onImported: (answer: string) => void;
  onClose: () => void;
}

/** From a file over its columns and a preview to new entries: nothing is written before the last step. */
export function KnowledgeImportDialog({ kind: shownKind, onImported, onClose }: KnowledgeImportDialogProps) {
  const chooser = useRef<HTMLInputElement>(null);
  const [kind, setKind] = useState(shownKind);
  const [mapping, setMapping] = useState<KnowledgeMapping>({});
  const read = useMutation({
    mutationFn: readKnowledgeFile,
    onMutate: () => preview.reset(),
    onSuccess: ({ columns }) => setMapping(mappingByName(kind, columns)),
  });
  const file = read.data;
  const preview = useMutation({
    async mutationFn({ rows, whole }: KnowledgeFile): Promise<KnowledgePreview> {
      const inputs: unknown[] = whole ? rows : mappedKnowledgeRows(rows, mapping, kind);
      const checked = await inPortions(inputs, async (portion, from) => {
        const { rows } = await apiClient.previewKnowledge(portion);
        return rows.map((line) => ({ ...line, row: from + line.row }));
      });
      return { rows: checked, valid: checked.filter(({ input }) => input).length };
    },
  });
  const confirm = useMutation({
    mutationFn: async ({ rows }: KnowledgePreview) => {
      const inputs = rows.map(({ input }) => input);
      const created = await inPortions(inputs, apiClient.importKnowledge);
      return { created: created.length, skipped: rows.length - created.length };
    },
    async onSuccess({ created, skipped }) {
      await refreshKnowledge();
      onImported(
        `导入完成：新增 ${created} 条，跳过相同内容 ${skipped} 条；同名不同内容保留为独立条目，不覆盖原文。`,
      );
    },
  });
  const isBusy = preview.isPending || confirm.isPending;
  const checked = preview.data;
  const error = latestFailure(read, preview, confirm);

  function map(kind: KnowledgeKind, mapping: KnowledgeMapping) {
    setKind(kind);
    setMapping(mapping);
    preview.reset();
    confirm.reset();
  }

  return (
    <Modal
      title="导入知识 · 映射与预览"
      width="wide"
      locked={confirm.isPending}
      onClose={onClose}
      status={checked && `预览 · ${checked.valid}/${checked.rows.length} 条通过校验`}
      actions={
        <>
          <Button
            kind={checked ? undefined : 'primary'}
            busy={preview.isPending}
            disabled={!file || isBusy}
            onClick={() => file && preview.mutate(file)}
          >
            {preview.isPending ? '正在校验…' : '预览并校验'}
          </Button>
          {checked && (
            <Button
              kind="primary"
              busy={confirm.isPending}
              disabled={isBusy || checked.valid < checked.rows.length}
              onClick={() => confirm.mutate(checked)}
            >
              {confirm.isPending ? '处理中…' : '确认导入'}
            </Button>
          )}
        </>
      }
    >
      <p className="note">
        先核对字段映射，再预览，最后确认。内容相同的条目会跳过；同名但内容不同的条目另存为独立条目；已有条目的常用与启用设置不会被覆盖。
      </p>
      <div className="row">
        <Button disabled={isBusy} onClick={() => chooser.current?.click()}>
          选择文件
        </Button>
        <span className="note">{read.variables?.name ?? '.json 或 .csv，2MB 以内，每次最多 500 条'}</span>
        <input
          ref={chooser}
          type="file"
          hidden
          accept=".json,.csv"
          onChange={({ target }) => {
            const [chosen] = target.files ?? [];
            if (chosen) read.mutate(chosen);
            // The same file can be chosen again.
            target.value = '';
          }}
        />
      </div>
      {file?.whole && <p>已识别完整知识 JSON，字段自动对应，共 {file.rows.length} 条。</p>}
      {file && !file.whole && (
        <Fields>
          <Field label="导入类型">
            <Select
              value={kind}
              disabled={isBusy}
              onChange={({ target }) => {
                const chosen = target.value as KnowledgeKind;
                map(chosen, mappingByName(chosen, file.columns));
              }}
            >
              {knowledgeKinds.map((one) => (
                <option key={one} value={one}>
                  {kindLabels[one]}
                </option>
              ))}
            </Select>
          </Field>
          {knowledgeFields[kind].map((field) => (
            <Field key={field} label={knowledgeFieldLabels[field]}>
              <Select
                value={mapping[field] ?? ''}
                disabled={isBusy}
                onChange={({ target }) => map(kind, { ...mapping, [field]: target.value })}
              >
                <option value="">不映射</option>
                {file.columns.map((column) => (
                  <option key={column}>{column}</option>
                ))}
              </Select>
            </Field>
          ))}
        </Fields>
      )}
      {error && <AlertLine>{error.message}</AlertLine>}
      {checked && <PreviewTable preview={checked} />}
    </Modal>
  );
}

const outcomes: Record<ImportOutcome, string> = {
  duplicate: '重复 · 将跳过',
  conflict: '同名冲突 · 新增独立版本',
  new: '新增',
};

function PreviewTable({ preview }: { preview: KnowledgePreview }) {
  return (
    <section className="stack" aria-label="导入预览">
      <Table long>
        <thead>
          <tr>
            <th>行</th>
            <th>条目</th>
            <th>内容 / 校验</th>
          </tr>
        </thead>
        <tbody>
          {preview.rows.map(({ row, input, outcome, error }) => (
            <tr key={row}>
              <td>{row}</td>
              <td>{input ? knowledgeLabel(input.data) : '—'}</td>
              <td>
                {outcome && <p className="strong">{outcomes[outcome]}</p>}
                <p className={error && 'text-bad'}>{error ?? (input && summaryOf(input.data))}</p>
              </td>
            </tr>
          ))}
        </tbody>
      </Table>
      <p className="note">确认前可返回调整映射。有错误时请修正文件后重新预览，不会跳过或静默写入。</p>
    </section>
  );
}
