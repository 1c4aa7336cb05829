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

/** The tasks that the user put aside on a day. */
export interface Dismissals {
  day: string;
  ids: readonly string[];
}

/** What a page shows of the board. */
export interface TodayBoardPart extends TodayBoard {
  /** All tasks that were not put aside. */
  count: number;
}

/** The first tasks, and how many there are. */
export function partOfBoard(board: TodayBoard, first: number, dismissed: Dismissals | null): TodayBoardPart {
  const standing = standingTasks(board, dismissed);
  return { ...board, tasks: standing.slice(0, first), count: standing.length };
}

export function standingTasks(
  { day, tasks }: Pick<TodayBoard, 'day' | 'tasks'>,
  dismissed: Dismissals | null,
): TodayTask[] {
  const hidden = new Set(dismissed?.day === day ? dismissed.ids : []);
  return tasks.filter(({ id }) => !hidden.has(id));
}

/** The most urgent tasks of the day without those that the user put aside on it. */
export function visibleTodayTasks(
  board: Pick<TodayBoard, 'day' | 'tasks'>,
  dismissed: Dismissals | null,
  limit = 5,
): TodayTask[] {
  return standingTasks(board, dismissed).slice(0, Math.min(5, Math.max(0, limit)));
}
