import type { SalesProgress } from '../../../shared/crm/crm-overview.ts';

/** Who says how far a sale has come. */
export const stageSources: Readonly<Record<SalesProgress['source'], string>> = {
  contact_override: '联系人人工设置',
  conversation_override: '会话人工设置',
  rules: '规则建议',
  ai: 'AI 建议',
  none: '暂无来源',
};

/** How sure a stage is, in a few words. */
export function stageSurety({ confirmed, source }: SalesProgress): string {
  if (confirmed) return '人工确认';
  if (source === 'rules') return '规则建议 · 待确认';
  return source === 'contact_override' || source === 'conversation_override' ? '历史人工值' : '未确认';
}
