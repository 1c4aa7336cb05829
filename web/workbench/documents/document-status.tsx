import type { DocumentStatus, TradeDocument } from '../../../shared/documents/document-types.ts';
import { Badge, type Tone } from '../../ui/badge.tsx';

const states: Record<DocumentStatus, [label: string, tone?: Tone]> = {
  draft: ['草稿'],
  sending: ['发送中', 'waiting'],
  sent: ['已发送', 'good'],
  failed: ['发送失败', 'bad'],
  uncertain: ['发送待核实', 'attention'],
  void: ['已作废'],
};

interface DocumentStatusBadgeProps {
  document: Pick<TradeDocument, 'status' | 'deletedAt'>;
  form?: 'plain';
}

export function DocumentStatusBadge({ document, form }: DocumentStatusBadgeProps) {
  const [label, tone] = document.deletedAt ? ['已删除'] : states[document.status];
  return (
    <Badge tone={tone} {...(form && { form })}>
      {label}
    </Badge>
  );
}
