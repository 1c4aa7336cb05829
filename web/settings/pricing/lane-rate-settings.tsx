import { useMutation, useQuery } from '@tanstack/react-query';
import { Plus } from 'lucide-react';
import { Fragment, useState } from 'react';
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

/** The row that is being typed. Each opening has a number: the answer to an earlier save leaves a later one alone. */
interface Opened {
  opening: number;
  /** Absent for a new rate. */
  id: string | undefined;
  lane: TypedLane;
}

/** What forwarders ask from port to port. */
export function LaneRateSettings() {
  const { data: lanes, error } = useQuery(queries.laneRates);
  // The settings may stay open for weeks.
  const today = freightToday(new Date(useNowTicker()));
  const inAWeek = new Date(Date.parse(today) + DAYS_VALID * DAY_MS).toISOString().slice(0, 10);
  const [opened, setOpened] = useState<Opened>();
  const [openings, setOpenings] = useState(0);
  const [fault, setFault] = useState('');

  const saving = useMutation({
    mutationFn: ({ input, from }: { input: LaneRateInput; from: Opened }) =>
      apiClient.saveLaneRate(input, from.id),
    onSuccess: (saved, { from }) =>
      setOpened((now) => {
        if (now?.opening !== from.opening) return now;
        return now.lane === from.lane ? undefined : { ...now, id: saved.id };
      }),
    onSettled: refreshPricing,
  });
  const removing = useMutation({ mutationFn: apiClient.deleteLaneRate, onSettled: refreshPricing });
  const busy = saving.isPending || removing.isPending;
  useUnsavedChangesGuard(opened !== undefined, busy, '业务资料', () => setOpened(undefined));

  function forgetAnswers() {
    setFault('');
    if (!saving.isPending) saving.reset();
    if (!removing.isPending) removing.reset();
  }

  function open(lane: TypedLane, id?: string) {
    forgetAnswers();
    setOpenings(openings + 1);
    setOpened({ opening: openings, id, lane });
  }

  function save(from: Opened) {
    forgetAnswers();
    const { data: input, error: faults } = laneRateInputSchema.safeParse(from.lane, { error: fieldWords });
    if (input) saving.mutate({ input, from });
    else setFault([...new Set(faults.issues.map(({ message }) => message))].join('；'));
  }

  const editor = opened && (
    <tr>
      <td colSpan={COLUMNS}>
        <LaneRateRowEditor
          lane={opened.lane}
          busy={saving.isPending}
          onChange={(lane) => setOpened({ ...opened, lane })}
          onSave={() => save(opened)}
          onCancel={() => setOpened(undefined)}
        />
      </td>
    </tr>
  );
  const refusal = fault || error?.message || saving.error?.message || removing.error?.message;

  return (
    <CardPart
      id="ocean"
      title="海运运价"
      actions={<SectionSaveNote label="海运运价" dirty={opened !== undefined} busy={busy} />}
    >
      <p className="note">
        航线运价独立保存，不修改国内运费或按票费用模板。LCL 按 RT 计费：取 CBM 与吨数的较大值；即将过期指剩余
        7 天以内。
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
          <tbody>
            {!opened?.id && editor}
            {lanes?.map((lane) =>
              lane.id === opened?.id ? (
                <Fragment key={lane.id}>{editor}</Fragment>
              ) : (
                <LaneRow
                  key={lane.id}
                  lane={lane}
                  today={today}
                  busy={removing.isPending}
                  onEdit={() => open(inputOf(lane), lane.id)}
                  onDelete={() => {
                    forgetAnswers();
                    removing.mutate(lane.id);
                  }}
                />
              ),
            )}
          </tbody>
        </Table>
      )}
      {lanes?.length === 0 && !opened && <p className="soft">尚无海运运价，请新增或粘贴导入。</p>}
      {refusal && <AlertLine>{refusal}</AlertLine>}
      {saving.isSuccess && <StatusLine tone="good">已保存提交时的海运运价，后续修改请另行保存</StatusLine>}
      {removing.isSuccess && <StatusLine tone="good">航线已删除</StatusLine>}
      <div>
        <Button
          size="small"
          onClick={() =>
            open({
              originPort: '',
              destinationPort: '',
              containerType: '40HQ',
              rate: null,
              currency: 'USD',
              unit: 'container',
              validFrom: today,
              validUntil: inAWeek,
            })
          }
        >
          <Plus />
          新增航线
        </Button>
      </div>
      <LanePasteImport validFrom={today} validUntil={inAWeek} />
    </CardPart>
  );
}

function inputOf({ id, updatedBy, updatedAt, ...input }: LaneRate): LaneRateInput {
  return input;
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
