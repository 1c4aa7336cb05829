import { useMutation, useQuery } from '@tanstack/react-query';
import { Suspense, useState } from 'react';
import { apiClient } from '../../../api/api-client.ts';
import { latestFailure } from '../../../api/latest-failure.ts';
import { queries } from '../../../api/query-table.ts';
import { requestNavigation } from '../../../shell/use-app-navigation.ts';
import { useOpenConversation } from '../../../shell/use-open-conversation.ts';
import { Avatar } from '../../../ui/avatar.tsx';
import { RowText } from '../../../ui/card.tsx';
import { GuardedModal } from '../../../ui/guarded-modal.tsx';
import { LatinText } from '../../../ui/latin-text.tsx';
import { AlertLine, StatusLine } from '../../../ui/notes.tsx';
import { onDemand } from '../../../ui/on-demand.tsx';
import { LoadError } from '../../../ui/placeholders.tsx';
import { useDocumentWindow } from '../../documents/use-document-window.tsx';
import { type CustomerChat, CustomerDetail } from './customer-detail.tsx';

const NewQuotation = onDemand(
  async () => (await import('../../quotation/editor/new-quotation.tsx')).NewQuotation,
);

interface CustomerDetailDrawerProps {
  customerId: string;
  /** Leads to what the customer wants. */
  isForRequirements?: boolean;
  onClose: () => void;
}

/** One customer, whatever accounts they write to, over the list that they were chosen from. */
export function CustomerDetailDrawer(props: CustomerDetailDrawerProps) {
  const { isForRequirements = false, onClose } = props;
  // Whoever opened it may name another one once the number was corrected: the file goes on with what is typed in it.
  const [customerId] = useState(props.customerId);
  const profile = useQuery({ ...queries.crmCustomer(customerId), retry: false });
  const openConversation = useOpenConversation();
  const { openDocument, documentWindow } = useDocumentWindow();
  const open = useMutation({
    async mutationFn({ chat, messageId }: { chat: CustomerChat; messageId?: string | undefined }) {
      await openConversation(await conversationOf(chat), messageId);
    },
    onSuccess: onClose,
  });
  const quote = useMutation({ mutationFn: conversationOf });
  const error = latestFailure(open, quote);
  const customer = profile.data?.customer;
  return (
    <GuardedModal
      width="drawer"
      title={
        <span className="row">
          {customer && (
            <span aria-hidden>
              <Avatar name={customer.name} person={customer.phone} size={40} />
            </span>
          )}
          <RowText>
            <span className="note">客户档案</span>
            <span className="clip" title={customer?.name}>
              <LatinText text={customer?.name ?? '客户详情'} />
            </span>
          </RowText>
        </span>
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
      {error && <AlertLine>{error.message}</AlertLine>}
      {profile.data && (
        <CustomerDetail
          profile={profile.data}
          isForRequirements={isForRequirements}
          isOpening={open.isPending}
          onOpen={(chat, messageId) => requestNavigation() && open.mutate({ chat, messageId })}
          onQuote={quote.mutate}
          onDocument={openDocument}
        />
      )}
      {documentWindow}
      {quote.data && (
        <Suspense>
          <NewQuotation
            conversationId={quote.data}
            onClose={quote.reset}
            onCreated={(document) => {
              quote.reset();
              openDocument(document);
            }}
          />
        </Suspense>
      )}
    </GuardedModal>
  );
}

async function conversationOf({ conversationId, contactId }: CustomerChat): Promise<string> {
  return conversationId ?? (await apiClient.createContactConversation(contactId)).id;
}
