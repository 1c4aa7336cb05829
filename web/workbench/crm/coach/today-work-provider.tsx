import { keepPreviousData, useMutation, useQuery } from '@tanstack/react-query';
import { type ReactNode, useEffect, useState } from 'react';
import {
  type Dismissals,
  standingTasks,
  type TodayTask,
  visibleTodayTasks,
} from '../../../../shared/coach/today.ts';
import { workInTab } from '../../../../shared/crm/crm-overview.ts';
import { queries } from '../../../api/query-table.ts';
import { usePolling } from '../../../api/use-polling.ts';
import { useShell } from '../../../shell/shell-context.ts';
import { useOpenConversation } from '../../../shell/use-open-conversation.ts';
import { Button } from '../../../ui/button.tsx';
import { Toast } from '../../../ui/toast.tsx';
import { useNowTicker } from '../../../ui/use-now-ticker.ts';
import { followDismissals, readDismissals, writeDismissals } from './today-dismissals.ts';
import { type TodayWork, TodayWorkContext } from './today-work-context.ts';

const UNDO_MS = 12_000;

/** Knows today's work for every page; on the page of customers only that of the account chosen there. */
export function TodayWorkProvider({ children }: { children: ReactNode }) {
  const { route, selectedAccountId, customerAccountId, showProduct, openQuotation } = useShell();
  const accountId = (route.page === 'customers' && customerAccountId) || undefined;
  // The server does one thing after another, and at the start the list of chats comes first.
  const chats = useQuery({ ...queries.conversations(selectedAccountId), select: Boolean, enabled: false });
  const reading = {
    enabled: route.page !== 'chat' || !chats.isPending,
    refetchInterval: usePolling(60_000),
  };
  const [own, setOwn] = useState<{ scope: string | undefined; dismissals: Dismissals | null }>({
    scope: undefined,
    dismissals: null,
  });
  const board = useQuery({
    ...queries.todayBoard({ accountId, dismissed: own.dismissals }),
    ...reading,
    // Without what was just put away.
    placeholderData: keepPreviousData,
  });
  const work = useQuery({ ...queries.overviewWork({ accountId, tab: 'due' }), ...reading });
  const now = useNowTicker();
  const openConversation = useOpenConversation();
  const open = useMutation({ mutationFn: (conversationId: string) => openConversation(conversationId) });

  const [expanded, setExpanded] = useState(false);
  const [undo, setUndo] = useState<{ task: TodayTask; day: string; scope: string | undefined }>();
  const scope = board.data?.ownerScope;
  if (scope !== undefined && scope !== own.scope) {
    setOwn({ scope, dismissals: readDismissals(scope) });
    setExpanded(false);
  }

  useEffect(() => {
    if (scope === undefined) return;
    return followDismissals(scope, () => setOwn({ scope, dismissals: readDismissals(scope) }));
  }, [scope]);

  useEffect(() => {
    if (!undo) return;
    const timer = setTimeout(() => setUndo(undefined), UNDO_MS);
    return () => clearTimeout(timer);
  }, [undo]);

  const day = board.data?.day ?? '';

  /** A browser that forbids storage has only what this page knows. */
  function putAway(change: (ids: readonly string[]) => readonly string[]) {
    if (scope === undefined) return;
    const known = readDismissals(scope) ?? own.dismissals;
    const dismissals = { day, ids: change(known?.day === day ? known.ids : []) };
    setOwn({ scope, dismissals });
    writeDismissals(scope, dismissals);
  }

  const standing = board.data ? standingTasks(board.data, own.dismissals) : [];
  const today: TodayWork = {
    board: board.data,
    items: board.data ? visibleTodayTasks(board.data, own.dismissals) : [],
    count: board.data ? board.data.count - board.data.tasks.length + standing.length : 0,
    dueTasks: (work.data?.rows ?? []).filter((row) => workInTab(row, 'due', now)),
    dueFailed: work.isError,
    failed: board.isError && !board.data,
    retry() {
      board.refetch();
      work.refetch();
    },
    expanded,
    toggle() {
      if (board.data || work.data) setExpanded(!expanded);
    },
    hide(task) {
      putAway((ids) => [...new Set([...ids, task.id])]);
      setUndo({ task, day, scope });
    },
    act({ action }) {
      if (action.kind === 'reply') open.mutate(action.conversationId);
      else if (action.kind === 'product') showProduct(action.productId);
      else openQuotation({ sourceDocumentId: action.documentId, isRenewal: action.kind === 'renew' });
    },
    openConversation(conversationId) {
      if (conversationId) open.mutate(conversationId);
    },
    openError: open.error?.message,
  };
  const isUndoable = undo && undo.day === day && undo.scope === scope;
  return (
    <TodayWorkContext value={today}>
      {children}
      {isUndoable && (
        <Toast
          action={
            <Button
              size="small"
              onClick={() => {
                putAway((ids) => ids.filter((id) => id !== undo.task.id));
                setUndo(undefined);
              }}
            >
              撤销
            </Button>
          }
        >
          已收起「{undo.task.title}」，明天再提醒
        </Toast>
      )}
    </TodayWorkContext>
  );
}
