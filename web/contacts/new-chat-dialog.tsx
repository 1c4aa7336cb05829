import { useMutation, useQuery } from '@tanstack/react-query';
import { ArrowRight, UserPlus } from 'lucide-react';
import { useState } from 'react';
import { contactMatches, contactName, shownPhone } from '../../shared/contacts/contact-list.ts';
import { typedPhone } from '../../shared/crm/customer-identity.ts';
import type { Account, Contact } from '../../shared/types.ts';
import { apiClient } from '../api/api-client.ts';
import { latestFailure } from '../api/latest-failure.ts';
import { useAccounts } from '../api/queries.ts';
import { queries } from '../api/query-table.ts';
import { useShell } from '../shell/shell-context.ts';
import { Avatar } from '../ui/avatar.tsx';
import { Button } from '../ui/button.tsx';
import { Field, Input, SearchField } from '../ui/field.tsx';
import { LatinText } from '../ui/latin-text.tsx';
import { useRowsInSight } from '../ui/lists/use-rows-in-sight.ts';
import { Modal } from '../ui/modal.tsx';
import { AlertLine, Remark, StatusLine } from '../ui/notes.tsx';
import { LoadError } from '../ui/placeholders.tsx';
import { useShowContactChat } from './cached-contacts.ts';
import { accountCanCreate } from './contact-filters.ts';
import styles from './new-chat-dialog.module.css';
import { PhoneInput } from './phone-input.tsx';

interface NewChatDialogProps {
  accountId: string;
  onClose: () => void;
}

/** Finds a contact of the account, or adds one by number, and opens the chat with them. */
export function NewChatDialog({ accountId, onClose }: NewChatDialogProps) {
  const { openSettings } = useShell();
  const accounts = useAccounts();
  const account = accounts.data?.find(({ id }) => id === accountId);
  const contacts = useQuery(queries.contacts(accountId));
  const [isAdding, setIsAdding] = useState(false);
  const [search, setSearch] = useState('');
  const [displayName, setDisplayName] = useState('');
  const [phone, setPhone] = useState('');

  const showChat = useShowContactChat();
  const open = useMutation({
    mutationFn: apiClient.createContactConversation,
    onSuccess(conversation) {
      onClose();
      showChat(conversation);
    },
  });
  const create = useMutation({
    mutationFn: apiClient.createContact,
    onSuccess({ conversation }) {
      onClose();
      showChat(conversation);
    },
  });
  const isOffline = account?.provider === 'whatsapp_web' && account.status !== 'connected';
  const canCreate = account !== undefined && accountCanCreate(account);
  const error = latestFailure(open, create) ?? contacts.error;

  const dialog = {
    title: '开始聊天',
    width: 'small',
    locked: open.isPending || create.isPending,
    onClose,
  } as const;
  const head = (
    <>
      <StatusLine>{accountLine(account, isOffline)}</StatusLine>
      {accounts.error && (
        <LoadError
          message={`账号读取失败：${accounts.error.message}`}
          retryLabel="重试读取账号"
          onRetry={accounts.refetch}
        />
      )}
      {isOffline && (
        <Remark tone="attention">
          <p>
            已有名单和本机备注仍可使用。新号码暂不能离线建档；此窗口中的输入尚未保存。前往账号连接后返回聊天可继续填写。
          </p>
          <div className="below">
            <Button size="small" onClick={() => openSettings()}>
              前往账号连接
            </Button>
          </div>
        </Remark>
      )}
    </>
  );

  if (isAdding) {
    return (
      <Modal
        {...dialog}
        onSubmit={() => {
          const input = { accountId, displayName: displayName.trim(), phone: typedPhone(phone) ?? phone };
          if (canCreate) create.mutate(input);
        }}
        actions={
          <>
            <Button disabled={create.isPending} onClick={() => setIsAdding(false)}>
              返回联系人
            </Button>
            <Button type="submit" kind="primary" busy={create.isPending} disabled={!canCreate}>
              开始聊天
            </Button>
          </>
        }
      >
        {head}
        <Field label="客户名称">
          <Input
            autoFocus
            required
            aria-label="新增客户名称"
            maxLength={80}
            value={displayName}
            onChange={(event) => setDisplayName(event.target.value)}
          />
        </Field>
        <Field label="WhatsApp 号码" hint="填写带国家区号的完整号码。">
          <PhoneInput
            aria-label="新增客户号码"
            placeholder="例如 +4917139200142"
            value={phone}
            onChange={(event) => setPhone(event.target.value)}
          />
        </Field>
        {error && <AlertLine>{error.message}</AlertLine>}
      </Modal>
    );
  }

  return (
    <Modal {...dialog}>
      {head}
      <div className="spread">
        <SearchField
          autoFocus
          label="查找聊天联系人"
          placeholder="搜索备注、姓名或号码"
          value={search}
          onChange={setSearch}
        />
        <Button onClick={() => setIsAdding(true)}>
          <UserPlus />
          添加新联系人
        </Button>
      </div>
      {error && <AlertLine>{error.message}</AlertLine>}
      <div className={styles.list}>
        {contacts.isLoading && <StatusLine busy>正在读取联系人</StatusLine>}
        {contacts.data && (
          <ContactChoices
            contacts={contacts.data.filter((contact) => contactMatches(contact, search))}
            pickedBy={search}
            disabled={open.isPending}
            onChoose={open.mutate}
          />
        )}
      </div>
    </Modal>
  );
}

function accountLine(account: Account | undefined, isOffline: boolean): string {
  const state = account?.status === 'connected' ? '在线' : '尚未连接';
  return `当前账号：${account?.name ?? '正在读取'} · ${isOffline ? '离线，新增号码需先连接验证' : state}`;
}

interface ContactChoicesProps {
  contacts: readonly Contact[];
  pickedBy: string;
  disabled: boolean;
  onChoose: (contactId: string) => void;
}

function ContactChoices({ contacts, pickedBy, disabled, onChoose }: ContactChoicesProps) {
  const rows = useRowsInSight({ count: contacts.length, height: 52, pickedBy });
  if (contacts.length === 0) return <p className="soft">暂无匹配的联系人。</p>;
  return (
    <ul ref={rows.listRef} style={{ paddingTop: rows.before, paddingBottom: rows.after }}>
      {rows.indexes.map((index) => {
        const contact = contacts[index];
        if (!contact) return null;
        const { id, phone, providerContactId, avatarUrl } = contact;
        const name = contactName(contact);
        return (
          <li key={id} ref={rows.measure} data-index={index}>
            <button type="button" className={styles.contact} disabled={disabled} onClick={() => onChoose(id)}>
              <Avatar name={name} person={phone || providerContactId} url={avatarUrl} />
              <span className={styles.name}>
                <span className="strong clip" title={name}>
                  <LatinText text={name} />
                </span>
                {name !== phone && (
                  <span className="note clip">
                    <LatinText text={shownPhone(phone)} />
                  </span>
                )}
              </span>
              <ArrowRight />
            </button>
          </li>
        );
      })}
    </ul>
  );
}
