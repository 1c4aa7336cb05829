import { useIsMutating, useMutation, useQuery } from '@tanstack/react-query';
import { Plus } from 'lucide-react';
import { useEffect, useState } from 'react';
import { freightToday } from '../../../shared/pricing/freight-validity.ts';
import {
  type LaneRate,
  type LaneRateInput,
  laneRateInputSchema,
  laneRateStatus,
} from '../../../shared/pricing/lane-rates.ts';
import { formatGrouped } from '../../../shared/rounding.ts';
import { apiClient } from '../../api/api-client.ts';
import { queries } from '../../api/query-table.ts';
import { refreshPricing } from '../../api/refresh.ts';
import { NewRecord } from '../../editing/new-record.ts';
import { useRecordForm } from '../../editing/use-record-form.ts';
import { fieldWords } from '../../format/field-words.ts';
import { Badge } from '../../ui/badge.tsx';
import { Button } from '../../ui/button.tsx';
import { CardPart } from '../../ui/card.tsx';
import { LatinText } from '../../ui/latin-text.tsx';
import { Table } from '../../ui/lists/table.tsx';
import { AlertLine, StatusLine } from '../../ui/notes.tsx';
import { useNowTicker } from '../../ui/use-now-ticker.ts';
import { useUnsavedChangesGuard } from '../../ui/use-unsaved-changes-guard.ts';
import { SectionSaveNote } from '../section-save-note.tsx';
import { LanePasteImport } from './lane-paste-import.tsx';
import { LaneRateRowEditor, laneUnitLabel, type TypedLane } from './lane-rate-row-editor.tsx';

const COLUMNS = 6;
const DAYS_VALID = 7;
const DAY_MS = 86_400_000;

const mutationKey = ['lane-rate-save'];
const savedText = '已保存提交时的海运运价，后续修改请另行保存';

/** The rate that is being typed; each opening has a number. */
interface Opened {
  opening: number;
  lane: TypedLane & { id?: string };
}

/** What forwarders ask from port to port. */
export function LaneRateSettings() {
  const { data: lanes, error } = useQuery(queries.laneRates);
  // The settings may stay open for weeks.
  const today = freightToday(new Date(useNowTicker()));
  const inAWeek = new Date(Date.parse(today) + DAYS_VALID * DAY_MS).toISOString().slice(0, 10);
  const [opened, setOpened] = useState<Opened>();
  const [openings, setOpenings] = useState(0);
  const [isSaved, setIsSaved] = useState(false);
  const removing = useMutation({ mutationFn: apiClient.deleteLaneRate, onSettled: refreshPricing });
  const busy = useIsMutating({ mutationKey }) > 0 || removing.isPending;

  function forgetAnswers() {
    setIsSaved(false);
    if (!removing.isPending) removing.reset();
  }

  function open(lane: Opened['lane']) {
    forgetAnswers();
    setOpenings(openings + 1);
    setOpened({ opening: openings, lane });
  }

  /** Begins with what is mostly asked for. Its days follow the clock until somebody chooses others. */
  const newLane: TypedLane = {
    originPort: '',
    destinationPort: '',
    containerType: '40HQ',
    rate: null,
    currency: 'USD',
    unit: 'container',
    validFrom: today,
    validUntil: inAWeek,
  };
  const editor = opened && lanes && (
    <tr key={opened.opening}>
      <td colSpan={COLUMNS}>
        <OpenLane
          lane={opened.lane.id ? (lanes.find(({ id }) => id === opened.lane.id) ?? opened.lane) : newLane}
          onSaved={() => {
            setOpened(undefined);
            setIsSaved(true);
          }}
          onClose={() => setOpened(undefined)}
        />
      </td>
    </tr>
  );
  const rows = lanes?.map((lane) =>
    lane.id === opened?.lane.id ? (
      editor
    ) : (
      <LaneRow
        key={lane.id}
        lane={lane}
        today={today}
        busy={removing.isPending}
        onEdit={() => open(lane)}
        onDelete={() => {
          forgetAnswers();
          removing.mutate(lane.id);
        }}
      />
    ),
  );
  // A new one; or another window has deleted it, and what is typed stays.
  if (!rows?.includes(editor)) rows?.unshift(editor);
  const refusal = (removing.error ?? error)?.message;

  return (
    <CardPart
      id="ocean"
      title="海运运价"
      actions={<SectionSaveNote label="海运运价" dirty={opened !== undefined} busy={busy} />}
    >
      <p className="note">
        航线运价独立保存，不修改国内运费或按票费用模板。同一航线有多条有效运价时，以生效日期最晚的为准。LCL 按
        RT 计费：取 CBM 与吨数的较大值；即将过期指剩余 7 天以内。
      </p>
      {(editor || (lanes && lanes.length > 0)) && (
        <Table>
          <thead>
            <tr>
              <th>航线</th>
              <th>柜型</th>
              <th>价格</th>
              <th>有效期</th>
              <th>状态</th>
              <th>操作</th>
            </tr>
          </thead>
          <tbody>{rows}</tbody>
        </Table>
      )}
      {lanes?.length === 0 && !opened && <p className="soft">尚无海运运价，请新增或粘贴导入。</p>}
      {refusal && <AlertLine>{refusal}</AlertLine>}
      {isSaved && <StatusLine tone="good">{savedText}</StatusLine>}
      {removing.isSuccess && <StatusLine tone="good">航线已删除</StatusLine>}
      <div>
        <Button size="small" onClick={() => open(newLane)}>
          <Plus />
          新增航线
        </Button>
      </div>
      <LanePasteImport validFrom={today} validUntil={inAWeek} />
    </CardPart>
  );
}

interface OpenLaneProps {
  lane: Opened['lane'];
  onSaved: () => void;
  onClose: () => void;
}

function OpenLane({ lane, onSaved, onClose }: OpenLaneProps) {
  // A new one that is typed on while it is being saved has been stored by then.
  const [id, setId] = useState(lane.id);
  const [creation] = useState(
    () => new NewRecord<LaneRateInput>('originPort', 'destinationPort', 'containerType', 'unit'),
  );
  const [fault, setFault] = useState('');
  const form = useRecordForm<LaneRateInput, Opened['lane'], TypedLane>({
    stored: lane,
    fieldsOf,
    read: async () => (id ? readLane(id) : lane),
    async save(whole) {
      const saved = id
        ? await apiClient.saveLaneRate(whole, id)
        : await creation.save<LaneRate>(whole, {
            create: apiClient.addLaneRate,
            correct: (made, over) => apiClient.saveLaneRate(over(made), made.id),
          });
      setId(saved.id);
      return saved;
    },
    refresh: refreshPricing,
    mutationKey,
  });
  const { data, dirty, busy, isSaved, error } = form;
  useUnsavedChangesGuard(true, busy, '业务资料', onClose);
  const isDone = isSaved && !dirty;
  useEffect(() => {
    if (isDone) onSaved();
  }, [isDone, onSaved]);

  function save() {
    const { data: input, error: faults } = laneRateInputSchema.safeParse(data, { error: fieldWords });
    setFault([...new Set(faults?.issues.map(({ message }) => message))].join('；'));
    if (input) form.submit(input);
  }

  const refusal = fault || error?.message;
  return (
    <div className="stack">
      <LaneRateRowEditor lane={data} busy={busy} onChange={form.edit} onSave={save} onCancel={onClose} />
      {refusal && <AlertLine>{refusal}</AlertLine>}
      {isSaved && <StatusLine tone="good">{savedText}</StatusLine>}
    </div>
  );
}

async function readLane(id: string): Promise<LaneRate> {
  const lane = (await apiClient.laneRates()).find((one) => one.id === id);
  if (!lane) throw new Error('这条运价已在另一处删除');
  return lane;
}

function fieldsOf(lane: TypedLane): TypedLane {
  const { originPort, destinationPort, containerType, rate, currency, unit, validFrom, validUntil } = lane;
  return { originPort, destinationPort, containerType, rate, currency, unit, validFrom, validUntil };
}

interface LaneRowProps {
  lane: LaneRate;
  today: string;
  busy: boolean;
  onEdit: () => void;
  onDelete: () => void;
}

function LaneRow({ lane, today, busy, onEdit, onDelete }: LaneRowProps) {
  const [isAsked, setIsAsked] = useState(false);
  const status = laneRateStatus(lane, today);
  const tone = { 有效: 'good', 即将过期: 'attention', 已过期: 'bad', 未生效: undefined } as const;
  return (
    <tr>
      <td>
        <LatinText text={`${lane.originPort} → ${lane.destinationPort}`} />
      </td>
      <td>{lane.containerType}</td>
      <td>
        {formatGrouped(lane.rate, 2)} {lane.currency}/{laneUnitLabel(lane.unit)}
      </td>
      <td>
        {lane.validFrom} 至 {lane.validUntil}
      </td>
      <td>
        <Badge tone={tone[status]}>{status}</Badge>
      </td>
      <td className="no-wrap">
        {isAsked ? (
          <>
            <Button kind="danger" size="small" busy={busy} onClick={onDelete}>
              确认删除
            </Button>{' '}
            <Button kind="plain" size="small" onClick={() => setIsAsked(false)}>
              取消
            </Button>
          </>
        ) : (
          <>
            <Button kind="plain" size="small" onClick={onEdit}>
              编辑
            </Button>{' '}
            <Button kind="plain" size="small" onClick={() => setIsAsked(true)}>
              删除
            </Button>
          </>
        )}
      </td>
    </tr>
  );
}
