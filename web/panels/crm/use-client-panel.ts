import { useMutation, useQuery } from '@tanstack/react-query';
import type { ClientPanelSnapshot } from '../../../shared/crm/client-panel.ts';
import type { Conversation } from '../../../shared/types.ts';
import { queryClient } from '../../api/query-client.ts';
import { queries } from '../../api/query-table.ts';
import { refreshCustomerWork } from '../../api/refresh.ts';
import { usePolling } from '../../api/use-polling.ts';
import { readOpenStep } from '../../workbench/crm/open-step.ts';
import type { PanelTask } from './client-facts.ts';

/** What the panel knows of one conversation, and the one way to change it. */
export function useClientPanel(conversation: Conversation) {
  const options = queries.clientPanel(conversation.id);
  const panel = useQuery({ ...options, refetchInterval: usePolling(15_000) });
  const show = (answer: ClientPanelSnapshot) => void queryClient.setQueryData(options.queryKey, answer);
  const saving = useMutation({
    mutationFn: (change: () => Promise<ClientPanelSnapshot>) => change(),
    onSuccess: show,
    // Also after a failure: what is shown may have been changed elsewhere.
    onSettled: () => void refreshCustomerWork(),
  });
  /** One change after the other; each is answered with all that the panel shows. */
  const save = (change: () => Promise<ClientPanelSnapshot>, onSaved?: () => void) =>
    saving.mutate(change, { onSuccess: () => onSaved?.() });
  /** As it is now; refused once it was done or replaced elsewhere. */
  const readTask = ({ id, text, isNextStep }: PanelTask) =>
    readOpenStep({
      kind: isNextStep ? 'workflow' : 'client-task',
      conversationId: conversation.id,
      id,
      text,
    });
  return {
    conversation,
    panel,
    /** Nothing until it has been read. */
    snapshot: panel.data,
    /** What a change was answered with. */
    show,
    saving,
    isSaving: saving.isPending,
    save,
    readTask,
    /** Ends a task as the panel shows it. In the place of the conversation's own next step another may stand by now. */
    end: (task: PanelTask, change: () => Promise<ClientPanelSnapshot>) =>
      save(async () => {
        if (task.isNextStep) await readTask(task);
        return change();
      }),
  };
}

export type Client = ReturnType<typeof useClientPanel>;
