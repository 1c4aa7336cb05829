import { useMutation } from '@tanstack/react-query';
import { Copy, IdCard, Link2, PencilLine, SquarePen, UserPlus } from 'lucide-react';
import { Suspense, useState } from 'react';
import type { Contact } from '../../shared/types.ts';
import { apiClient } from '../api/api-client.ts';
import { useAccounts, useCapabilities } from '../api/queries.ts';
import { refreshCustomerWork } from '../api/refresh.ts';
import { Card } from '../ui/card.tsx';
import { ContextMenu } from '../ui/context-menu.tsx';
import { useRowsInSight } from '../ui/lists/use-rows-in-sight.ts';
import type { MenuItem } from '../ui/menu.tsx';
import { onDemand } from '../ui/on-demand.tsx';
import { useShowContactChat } from './cached-contacts.ts';
import { ContactDetailsForm } from './contact-details-form.tsx';
import styles from './contact-list.module.css';
import { ContactRow } from './contact-row.tsx';
import { copyPhone } from './copy-phone.ts';
import type { Feedback } from './use-feedback.ts';

const CustomerDetailDrawer = onDemand(
  async () => (await import('../workbench/crm/customer/customer-detail-drawer.tsx')).CustomerDetailDrawer,
);

interface ContactListProps {
  contacts: readonly Contact[];
  /** Names the account of each contact, and what is still to be filled in. */
  showsMissing: boolean;
  feedback: Feedback;
}

export function ContactList({ contacts, showsMissing, feedback }: ContactListProps) {
  const { data: accounts } = useAccounts();
  const { data: capabilities } = useCapabilities();
  const [menu, setMenu] = useState<{ contact: Contact; x: number; y: number }>();
  const [completing, setCompleting] = useState<Contact>();
  const [shownCustomer, setShownCustomer] = useState<string>();
  const [editedId, setEditedId] = useState<string>();
  const keptIndex = editedId ? contacts.findIndex(({ id }) => id === editedId) : -1;
  const rows = useRowsInSight({ count: contacts.length, height: 57, keptIndex });

  const showChat = useShowContactChat();
  const openChat = useMutation({
    mutationFn: apiClient.createContactConversation,
    onSuccess(conversation) {
      feedback.succeed();
      showChat(conversation);
    },
    onError: feedback.fail,
  });
  const promote = useMutation({
    mutationFn: apiClient.promoteContact,
    onSuccess({ alreadyCustomer }) {
      feedback.succeed(alreadyCustomer ? '已是客户' : '已加为客户');
      refreshCustomerWork();
    },
    onError: feedback.fail,
  });
  const linkCrm = useMutation({
    mutationFn: apiClient.createCrmContact,
    onSuccess() {
      feedback.succeed('联系人已创建并关联到 客户档案。');
      refreshCustomerWork();
    },
    onError: feedback.fail,
  });

  function menuItems(contact: Contact): MenuItem[] {
    const { id, phone, crmContactId, customerId } = contact;
    const items: MenuItem[] = [
      { label: '复制号码', icon: <Copy />, disabled: !phone, action: () => copyPhone(phone, feedback) },
      { label: '修改备注', icon: <PencilLine />, action: () => setEditedId(id) },
      { label: '编辑电话与公司', icon: <SquarePen />, action: () => setCompleting(contact) },
    ];
    if (customerId) {
      items.push({ label: '查看客户档案', icon: <IdCard />, action: () => setShownCustomer(customerId) });
    } else {
      const { isPending: disabled, mutate } = promote;
      items.splice(1, 0, { label: '加为客户', icon: <UserPlus />, disabled, action: () => mutate(id) });
    }
    if (!crmContactId && capabilities?.externalCrmConfigured) {
      const { isPending: disabled, mutate } = linkCrm;
      items.push({ label: '关联外部 CRM', icon: <Link2 />, disabled, action: () => mutate(id) });
    }
    return items;
  }

  return (
    <Card>
      <ul
        ref={rows.listRef}
        className={styles.list}
        aria-label="联系人名单"
        style={{ paddingTop: rows.before, paddingBottom: rows.after }}
      >
        {rows.indexes.map((index) => {
          const contact = contacts[index];
          if (!contact) return null;
          const { id, accountId } = contact;
          const accountName = accounts?.find((account) => account.id === accountId)?.name ?? '—';
          return (
            <ContactRow
              key={id}
              ref={rows.measure}
              index={index}
              contact={contact}
              accountName={showsMissing ? accountName : undefined}
              isEditingAlias={id === editedId}
              onEditAlias={(isEditing) => setEditedId(isEditing ? id : undefined)}
              onCompleteDetails={() => setCompleting(contact)}
              isOpeningChat={openChat.isPending}
              onOpenChat={() => openChat.mutate(id)}
              onMenu={(x, y) => setMenu({ contact, x, y })}
            />
          );
        })}
      </ul>
      {menu && (
        <ContextMenu
          x={menu.x}
          y={menu.y}
          items={menuItems(menu.contact)}
          onClose={() => setMenu(undefined)}
        />
      )}
      {completing && (
        <ContactDetailsForm
          contact={contacts.find(({ id }) => id === completing.id) ?? completing}
          onClose={() => setCompleting(undefined)}
        />
      )}
      {shownCustomer && (
        <Suspense>
          <CustomerDetailDrawer customerId={shownCustomer} onClose={() => setShownCustomer(undefined)} />
        </Suspense>
      )}
    </Card>
  );
}
