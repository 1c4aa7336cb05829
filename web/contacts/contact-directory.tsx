// No page shows it so far: our own list of contacts is contacts-page.tsx.

import { useMutation, useQuery } from '@tanstack/react-query';
import { BookUser, Copy, IdCard, MessagesSquare, PencilLine } from 'lucide-react';
import { Suspense, useState } from 'react';
import {
  contactMatches,
  contactName,
  orderContacts,
  shownPhone,
} from '../../shared/contacts/contact-list.ts';
import type { Contact, Conversation } from '../../shared/types.ts';
import { apiClient } from '../api/api-client.ts';
import { queries } from '../api/query-table.ts';
import { Avatar } from '../ui/avatar.tsx';
import { Button } from '../ui/button.tsx';
import { ContextMenu } from '../ui/context-menu.tsx';
import { SearchField } from '../ui/field.tsx';
import { LatinText } from '../ui/latin-text.tsx';
import { AlertLine, StatusLine } from '../ui/notes.tsx';
import { onDemand } from '../ui/on-demand.tsx';
import { EmptyState } from '../ui/placeholders.tsx';
import { Select } from '../ui/select.tsx';
import { useShowContactChat } from './cached-contacts.ts';
import styles from './contact-directory.module.css';
import { contactLetter } from './contact-letter.ts';
import { ContactManagerDialog } from './contact-manager-dialog.tsx';
import { copyPhone } from './copy-phone.ts';
import { InlineAliasEditor } from './inline-alias-editor.tsx';
import { useFeedback } from './use-feedback.ts';

const CustomerDetailDrawer = onDemand(
  async () => (await import('../workbench/crm/customer/customer-detail-drawer.tsx')).CustomerDetailDrawer,
);

interface ContactDirectoryProps {
  accountId: string;
  /** Those of the account: they tell who has written. */
  conversations: readonly Conversation[];
  /** Whose chat is open. */
  selectedContactId: string | undefined;
}

/** The address book of an account, by letter or with the newest first. */
export function ContactDirectory({ accountId, conversations, selectedContactId }: ContactDirectoryProps) {
  const { data: contacts = [], ...reading } = useQuery(queries.contacts(accountId));
  const [search, setSearch] = useState('');
  const [sort, setSort] = useState<'recent' | 'alias'>('recent');
  const [isManaging, setIsManaging] = useState(false);
  const [editedId, setEditedId] = useState<string>();
  const [menu, setMenu] = useState<{ contact: Contact; x: number; y: number }>();
  const [shownCustomer, setShownCustomer] = useState<string>();
  const feedback = useFeedback();
  const onSuccess = useShowContactChat();
  const open = useMutation({ mutationFn: apiClient.createContactConversation, onSuccess });
  const error = open.error ?? reading.error;

  const copyResult = feedback.error || feedback.success;
  const unread = unreadCounts(conversations);
  const found = contacts.filter((contact) => contactMatches(contact, search));
  const sections: [heading: string, contacts: Contact[]][] =
    sort === 'recent' ? [['最近新增', orderContacts(found, 'recent')]] : byLetter(found);

  return (
    <div className={styles.directory}>
      <SearchField
        label="搜索通讯录"
        placeholder="搜索备注、WhatsApp 名或号码"
        value={search}
        onChange={setSearch}
      />
      <div className="spread">
        <Select
          form="filter"
          aria-label="通讯录排序"
          value={sort}
          onChange={(event) => setSort(event.target.value as typeof sort)}
        >
          <option value="recent">最近新增</option>
          <option value="alias">按备注 A-Z</option>
        </Select>
        <Button onClick={() => setIsManaging(true)}>通讯录管理</Button>
      </div>
      {copyResult && <StatusLine>{copyResult}</StatusLine>}
      {reading.isLoading && <StatusLine busy>读取通讯录</StatusLine>}
      {error && <AlertLine>{error.message}</AlertLine>}
      {reading.isSuccess && found.length === 0 && (
        <EmptyState
          icon={<BookUser size={24} />}
          title="暂无联系人"
          description={search ? '没有匹配的联系人。' : '客户来信或同步后会出现在这里。'}
        />
      )}
      {found.length > 0 &&
        sections.map(([heading, members]) => (
          <section key={heading} aria-label={`${heading}${sort === 'alias' ? ' ' : ''}联系人`}>
            <h2 className="note">{heading}</h2>
            {members.map((contact) => (
              <DirectoryRow
                key={contact.id}
                contact={contact}
                unreadCount={unread.get(contact.id) ?? 0}
                selected={contact.id === selectedContactId}
                isEditing={contact.id === editedId}
                onEdit={(isEditing) => setEditedId(isEditing ? contact.id : undefined)}
                onOpen={() => !open.isPending && open.mutate(contact.id)}
                onMenu={(x, y) => setMenu({ contact, x, y })}
              />
            ))}
          </section>
        ))}
      {menu && (
        <ContextMenu
          x={menu.x}
          y={menu.y}
          onClose={() => setMenu(undefined)}
          items={[
            { label: '修改备注', icon: <PencilLine />, action: () => setEditedId(menu.contact.id) },
            {
              label: '复制手机号',
              icon: <Copy />,
              disabled: !menu.contact.phone,
              action: () => copyPhone(menu.contact.phone, feedback),
            },
            { label: '打开会话', icon: <MessagesSquare />, action: () => open.mutate(menu.contact.id) },
            {
              label: '查看客户档案',
              icon: <IdCard />,
              disabled: !menu.contact.customerId,
              action: () => setShownCustomer(menu.contact.customerId ?? undefined),
            },
          ]}
        />
      )}
      {isManaging && <ContactManagerDialog contacts={contacts} onClose={() => setIsManaging(false)} />}
      {shownCustomer && (
        <Suspense>
          <CustomerDetailDrawer customerId={shownCustomer} onClose={() => setShownCustomer(undefined)} />
        </Suspense>
      )}
    </div>
  );
}

/** In the order of the alphabet; "#", under which the others stand, is the last. */
function byLetter(contacts: readonly Contact[]): [string, Contact[]][] {
  const groups = Object.groupBy(orderContacts(contacts, 'name'), (contact) =>
    contactLetter(contactName(contact)),
  );
  const letters = Object.keys(groups).sort((left, right) => {
    if (left === '#' || right === '#') return left === '#' ? 1 : -1;
    return left < right ? -1 : 1;
  });
  return letters.map((letter) => [letter, groups[letter] ?? []]);
}

/** By contact. */
function unreadCounts(conversations: readonly Conversation[]): Map<string, number> {
  const counts = new Map<string, number>();
  for (const { contactId, unreadCount } of conversations) {
    counts.set(contactId, (counts.get(contactId) ?? 0) + unreadCount);
  }
  return counts;
}

interface DirectoryRowProps {
  contact: Contact;
  unreadCount: number;
  selected: boolean;
  isEditing: boolean;
  onEdit: (isEditing: boolean) => void;
  onOpen: () => void;
  onMenu: (x: number, y: number) => void;
}

function DirectoryRow({
  contact,
  unreadCount,
  selected,
  isEditing,
  onEdit,
  onOpen,
  onMenu,
}: DirectoryRowProps) {
  const { phone, providerContactId, avatarUrl } = contact;
  const name = contactName(contact);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the menu key opens the same menu on the button.
    <div
      className={styles.row}
      data-selected={selected || undefined}
      onContextMenu={(event) => {
        event.preventDefault();
        onMenu(event.clientX, event.clientY);
      }}
    >
      <Avatar name={name} person={phone || providerContactId} url={avatarUrl} size={36} />
      <button
        type="button"
        className={styles.open}
        aria-label={name}
        aria-current={selected || undefined}
        onClick={onOpen}
      />
      <div className={styles.text}>
        <InlineAliasEditor
          contact={contact}
          editing={isEditing}
          onEdit={() => onEdit(true)}
          onDone={() => onEdit(false)}
        />
        {name !== phone && (
          <span className="note">
            <LatinText text={shownPhone(phone)} />
          </span>
        )}
      </div>
      <span className="note" role="img" aria-label={`${unreadCount} 条未读`}>
        {unreadCount} 条
      </span>
    </div>
  );
}
