import { createContext, useContext } from 'react';
import type { TodayBoardPart, TodayTask } from '../../../../shared/coach/today.ts';
import type { CrmWorkItem } from '../../../../shared/crm/crm-overview.ts';

/** What the owner should handle today. */
export interface TodayWork {
  /** Absent until it was read. */
  board: TodayBoardPart | undefined;
  /** The hints to show: the most urgent of those that were not put away. */
  items: readonly TodayTask[];
  /** All hints that were not put away. */
  count: number;
  /** Tasks and next steps that are due today or overdue. */
  dueTasks: readonly CrmWorkItem[];
  dueFailed: boolean;
  /** There is no board, and reading it failed. */
  failed: boolean;
  retry: () => void;
  /** Whether the list is open where it folds. */
  expanded: boolean;
  toggle: () => void;
  /** Puts a hint away until tomorrow. */
  hide: (task: TodayTask) => void;
  /** Leads to where the hint is acted on. */
  act: (task: TodayTask) => void;
  openConversation: (conversationId: string | null) => void;
  /** Why the last conversation did not open. */
  openError: string | undefined;
}

export const TodayWorkContext = createContext<TodayWork | undefined>(undefined);

export function useTodayWork(): TodayWork {
  const today = useContext(TodayWorkContext);
  if (!today) throw new Error('TodayWork is required');
  return today;
}
