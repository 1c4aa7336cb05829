// A salesperson's short list for the day, worked out from records without any message text.

export const todayRules = ['expired', 'no-reply', 'expiring', 'margin', 'freight', 'dimensions'] as const;
export type TodayRule = (typeof todayRules)[number];

export interface TodayTask {
  id: string;
  rule: TodayRule;
  /** 10 for the first rule, 20 for the next. */
  priority: number;
  since: string;
  title: string;
  evidence: string;
  actionLabel: '续报' | '去回复' | '改价' | '补资料';
  action:
    | { kind: 'renew' | 'reprice'; documentId: string }
    | { kind: 'reply'; accountId: string; conversationId: string }
    | { kind: 'product'; productId: string };
}

export interface TodayBoard {
  day: string;
  tasks: TodayTask[];
  stats: { customers: number; monthlyQuotes: number };
}

/** The tasks of the day without those that the user put aside on it. */
export function visibleTodayTasks(
  { day, tasks }: Pick<TodayBoard, 'day' | 'tasks'>,
  dismissed: { day: string; ids: readonly string[] } | null,
  limit = 5,
): TodayTask[] {
  const hidden = dismissed?.day === day ? dismissed.ids : [];
  return tasks.filter(({ id }) => !hidden.includes(id)).slice(0, Math.min(5, Math.max(0, limit)));
}
