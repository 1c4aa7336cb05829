import { useMutation, useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import type { HsCandidate } from '../../../shared/pricing/sources/hs-candidates.ts';
import { apiClient } from '../../api/api-client.ts';
import { latestFailure } from '../../api/latest-failure.ts';
import { queries } from '../../api/query-table.ts';
import { AppLink } from '../../shell/app-link.tsx';
import { Button } from '../../ui/button.tsx';
import { ListRow, RowText } from '../../ui/card.tsx';
import { Field, Input } from '../../ui/field.tsx';
import { Modal } from '../../ui/modal.tsx';
import { AlertLine, Remark, StatusLine } from '../../ui/notes.tsx';

interface HsCodeLookupProps {
  name: string;
  hsCode: string;
  /** Without a rate, that of the product stays. */
  onSelect: (code: string, rebateRate?: number) => void;
  onClose: () => void;
}

const failure = '未获取到税则，请重试或手动填写编码。产品退税率未修改。';
const rateText = (rate: number | null | undefined) => (typeof rate === 'number' ? `${rate}%` : '—');

/** Finds the customs code of a product. Only a rate that the tariff service confirmed for the code is taken over. */
export function HsCodeLookup({ name, hsCode, onSelect, onClose }: HsCodeLookupProps) {
  const { data: sources, error } = useQuery(queries.dataSources);
  const [keyword, setKeyword] = useState(name);
  const [typedCode, setTypedCode] = useState(hsCode);
  const searching = useMutation({ mutationFn: apiClient.searchHs });
  const verifying = useMutation({
    mutationFn: ({ code, rate }: { code: string; rate?: number | null }) => apiClient.verifyHs(code, rate),
  });

  const busy = searching.isPending || verifying.isPending;
  const isMissing =
    sources?.hsciq.configured === false ||
    searching.data?.source === 'missing' ||
    verifying.data?.source === 'missing';
  const canAsk = sources !== undefined && !isMissing && !busy;
  const isCode = /^\d{8,10}$/.test(typedCode);
  const confirmed = verifying.data?.candidate;

  function search() {
    if (!canAsk || !keyword.trim()) return;
    verifying.reset();
    searching.mutate(keyword.trim());
  }

  function verify(code: string, rate?: number | null) {
    // Awaited here and not in the mutation: an answer that comes after the window has closed changes nothing.
    verifying.mutate(
      { code, ...(rate !== undefined && { rate }) },
      {
        onSuccess({ candidate, changed }) {
          if (candidate && !changed) onSelect(candidate.code, candidate.rebateRate);
        },
      },
    );
  }

  return (
    <Modal title="查 HS 编码与退税率" width="large" onClose={onClose} onSubmit={search}>
      <div className="stack">
        {isMissing ? (
          <Remark tone="attention">
            未配置海关数据源，去设置 → 高级 → 接入与端口 → 数据源 填写{' '}
            <AppLink href="?view=access#data-sources">前往数据源设置</AppLink>
          </Remark>
        ) : (
          <>
            <div className="row wrap" data-align="end">
              <Field label="商品名">
                <Input
                  autoFocus
                  maxLength={1000}
                  value={keyword}
                  onChange={({ target }) => {
                    setKeyword(target.value);
                    searching.reset();
                    verifying.reset();
                  }}
                />
              </Field>
              <Button
                type="submit"
                kind="primary"
                busy={searching.isPending}
                disabled={!canAsk || !keyword.trim()}
              >
                {searching.isPending ? '查询中…' : '查询候选'}
              </Button>
            </div>
            <p className="note">
              最多显示 10
              条候选。关键词可能不准确，请核对材质与用途；点选后按编码复核，取消或仅查询不会改动产品退税率。
            </p>
            {searching.data?.message && <StatusLine>{searching.data.message}</StatusLine>}
            <div>
              {searching.data?.candidates.map((candidate) => (
                <CandidateRow
                  key={candidate.code}
                  candidate={candidate}
                  disabled={busy}
                  onChoose={() => verify(candidate.code, candidate.rebateRate)}
                />
              ))}
            </div>
          </>
        )}
        {verifying.isPending && <StatusLine busy>正在按海关税则复核…</StatusLine>}
        {confirmed && verifying.data?.changed && (
          <Remark tone="attention">
            <p className="strong">已按海关税则复核</p>
            <p>
              {confirmed.code} · {confirmed.name} · 退税率 {confirmed.rebateRate}%（关键词候选为{' '}
              {rateText(verifying.variables.rate)}）
            </p>
            <p>以 /Code 的权威税率为准。</p>
            <Button size="small" onClick={() => onSelect(confirmed.code, confirmed.rebateRate)}>
              采用复核结果
            </Button>
          </Remark>
        )}
        {verifying.data && !confirmed && <AlertLine>{verifying.data.message}</AlertLine>}
        {(error || latestFailure(searching, verifying)) && <AlertLine>{failure}</AlertLine>}
        <div className="row wrap" data-align="end">
          <Field label="手填 HS 编码">
            <Input
              inputMode="numeric"
              maxLength={10}
              value={typedCode}
              onChange={({ target }) => setTypedCode(target.value.trim())}
            />
          </Field>
          <Button disabled={!isCode || !canAsk} onClick={() => verify(typedCode)}>
            按编码复核并填入
          </Button>
          <Button disabled={!isCode || busy} onClick={() => onSelect(typedCode)}>
            仅填入编码
          </Button>
        </div>
        <p className="note">仅填入编码会保留当前退税率；编码为 8–10 位数字，海关归类以实际申报为准。</p>
      </div>
    </Modal>
  );
}

interface CandidateRowProps {
  candidate: HsCandidate;
  disabled: boolean;
  onChoose: () => void;
}

function CandidateRow({ candidate, disabled, onChoose }: CandidateRowProps) {
  const { code, name, example, rebateRate, regulatory, disabledReason } = candidate;
  return (
    <ListRow>
      <RowText>
        <span>
          {code} · {name || example} · 退税率 {rateText(rebateRate)}
        </span>
        <span className="note">
          {example && example !== name && `商品示例：${example} · `}监管条件：{regulatory}
          {disabledReason && ` · ${disabledReason}，不可选`}
        </span>
      </RowText>
      <Button
        size="small"
        aria-label={`选择 ${code}`}
        disabled={disabled || disabledReason !== ''}
        onClick={onChoose}
      >
        选择
      </Button>
    </ListRow>
  );
}
