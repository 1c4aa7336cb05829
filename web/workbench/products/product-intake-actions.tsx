import { useQuery } from '@tanstack/react-query';
import { Suspense, useState } from 'react';
import { queries } from '../../api/query-table.ts';
import { Button } from '../../ui/button.tsx';
import { onDemand } from '../../ui/on-demand.tsx';
import type { IntakeMode } from './product-intake-modal.tsx';

const ProductIntakeModal = onDemand(
  async () => (await import('./product-intake-modal.tsx')).ProductIntakeModal,
);

/** The ways in for products that somebody has written down already. */
export function ProductIntakeActions({ onConfirmed }: { onConfirmed: (productId: string) => void }) {
  const { data: drafts } = useQuery(queries.productDrafts);
  const [mode, setMode] = useState<IntakeMode>();
  return (
    <>
      <Button kind="plain" onClick={() => setMode('file')}>
        上传文档
      </Button>
      <Button kind="plain" onClick={() => setMode('website')}>
        官网地址
      </Button>
      <Button kind="plain" onClick={() => setMode('drafts')}>
        待确认 {drafts?.length ?? '—'}
      </Button>
      {mode && (
        <Suspense>
          <ProductIntakeModal mode={mode} onClose={() => setMode(undefined)} onConfirmed={onConfirmed} />
        </Suspense>
      )}
    </>
  );
}
