import { useMutation, useQuery } from '@tanstack/react-query';
import { apiClient } from '../../../api/api-client.ts';
import { queries } from '../../../api/query-table.ts';
import { useOpenConversation } from '../../../shell/use-open-conversation.ts';
import { LatinText } from '../../../ui/latin-text.tsx';
import { Modal } from '../../../ui/modal.tsx';
import { AlertLine, StatusLine } from '../../../ui/notes.tsx';
import { LoadError } from '../../../ui/placeholders.tsx';
import { CustomerDetail } from './customer-detail.tsx';

interface CustomerDetailDrawerProps {
  customerId: string;
  onClose: () => void;
}

/** One customer, whatever accounts they write to, over the list that they were chosen from. */
export function CustomerDetailDrawer({ customerId, onClose }: CustomerDetailDrawerProps) {
  const profile = useQuery({ ...queries.crmCustomer(customerId), retry: false });
  const openConversation = useOpenConversation();
  const open = useMutation({
    async mutationFn({
      conversationId,
      messageId,
    }: {
      conversationId?: string;
      messageId?: string | undefined;
    }) {
      const [contact] = profile.data?.contacts ?? [];
      const id = conversationId ?? (contact && (await apiClient.createContactConversation(contact.id)).id);
      if (id) await openConversation(id, messageId);
    },
    onSuccess: onClose,
  });
  return (
    <Modal
      width="drawer"
      title={
        <>
          <span className="note">客户档案</span>
          <br />
          <LatinText text={profile.data?.customer.name ?? '客户详情'} />
        </>
      }
      onClose={onClose}
    >
      {profile.isPending && <StatusLine busy>正在读取客户资料…</StatusLine>}
      {profile.isLoadingError && (
        <LoadError
          message={profile.error.message}
          retryLabel="加载失败 · 重试"
          busy={profile.isFetching}
          onRetry={profile.refetch}
        />
      )}
      {open.error && <AlertLine>{open.error.message}</AlertLine>}
      {profile.data && (
        <CustomerDetail
          profile={profile.data}
          isOpening={open.isPending}
          onFirstConversation={() => open.mutate({})}
          onConversation={(conversationId, messageId) => open.mutate({ conversationId, messageId })}
        />
      )}
    </Modal>
  );
}
