import { useMutation, useQuery } from '@tanstack/react-query';
import { memo, useState } from 'react';
import { contactName, shownPhone } from '../../../../shared/contacts/contact-list.ts';
import type { ConversationChoice } from '../../../../shared/conversations/conversation-choice.ts';
import { readOnlyNote } from '../../../../shared/conversations/read-only-chat.ts';
import type { DocumentParty } from '../../../../shared/documents/document-payload.ts';
import { apiClient } from '../../../api/api-client.ts';
import { queryClient } from '../../../api/query-client.ts';
import { queries } from '../../../api/query-table.ts';
import { refreshCustomerWork } from '../../../api/refresh.ts';
import { withRecord } from '../../../api/told-records.ts';
import { Button } from '../../../ui/button.tsx';
import { Check } from '../../../ui/check.tsx';
import { Field, Input } from '../../../ui/field.tsx';
import { Fold } from '../../../ui/fold.tsx';
import { LatinText } from '../../../ui/latin-text.tsx';
import { AlertLine, StatusLine } from '../../../ui/notes.tsx';
import { Select } from '../../../ui/select.tsx';
import { presentChat } from './present-chat.ts';
import {
  type ChangeWork,
  type Known,
  type Work,
  withBuyer,
  withCustomer,
  withDesignatedBuyer,
} from './working-state.ts';

interface CustomerChoiceProps {
  conversations: readonly ConversationChoice[];
  conversationId: string | null;
  /** Opened for this customer: there is nothing to choose. */
  isFixed: boolean;
  /** As the quotation will name them; nothing while that is read. */
  buyer: DocumentParty | undefined;
  defaults: Known['defaults'];
  terms: Work['terms'];
  leftTerms: Work['leftTerms'];
  change: ChangeWork;
}

/** Whom the quotation goes to, and whom it names as the buyer. */
export const CustomerChoice = memo(function CustomerChoice(props: CustomerChoiceProps) {
  const { conversations, conversationId, isFixed, buyer, defaults, leftTerms, change } = props;
  const conversation = conversations.find(({ id }) => id === conversationId);
  const name = conversation?.contactName;
  const closed = conversation && readOnlyNote(conversation);
  const openable = conversations.filter((chat) => {
    const { id, archivedAt, hiddenAt } = chat;
    const isElsewhere = (presentChat(conversations, chat) ?? chat) !== chat;
    return id === conversationId || !(archivedAt || hiddenAt || isElsewhere);
  });
  return (
    <>
      {!isFixed && (
        <Field label="客户会话">
          <Select
            aria-label="报价客户"
            value={conversationId ?? ''}
            onChange={({ target }) => change((work) => withCustomer(work, target.value || null, defaults))}
          >
            <option value="">请选择客户</option>
            {openable.map(({ id, contactName: customer, contactPhone }) => (
              <option key={id} value={id}>
                {customer} · {shownPhone(contactPhone)}
              </option>
            ))}
          </Select>
        </Field>
      )}
      <StatusLine tone={conversation && !closed ? 'good' : undefined}>
        发送给：
        <LatinText text={name ?? '请选择客户'} /> · 单据买方：
        <LatinText text={conversation ? (buyer && (buyer.name || '待补')) || '…' : '待选择'} />
      </StatusLine>
      {closed && <StatusLine tone="attention">{closed}</StatusLine>}
      {leftTerms && (
        <StatusLine tone="attention">
          原客户的{leftTerms.join('、')}未带入，请在生成后的单据中核对。
        </StatusLine>
      )}
    </>
  );
});

/** What is seldom needed of the customer: somebody else who pays, or a contact that nobody has written with. */
export const CustomerOptions = memo(function CustomerOptions(props: CustomerChoiceProps) {
  const { conversations, isFixed, buyer, terms, defaults, change } = props;
  const isUnnamed = buyer?.name === '';
  return (
    <div>
      <Fold title="指定第三方买方 / 买方抬头" summary={isUnnamed && '待补'}>
        <Buyer buyer={terms.buyer ?? (isUnnamed ? buyer : undefined)} terms={terms} change={change} />
      </Fold>
      {!isFixed && (
        <UntouchedContacts
          conversations={conversations}
          onChoose={(id) => change((work) => withCustomer(work, id, defaults))}
        />
      )}
    </div>
  );
});

const buyerFields = { name: '买方名称', address: '买方地址', contact: '买方联系方式' } as const;
const buyerLengths = { name: 200, address: 1000, contact: 300 };

function Buyer({ buyer, terms, change }: Pick<CustomerChoiceProps, 'buyer' | 'terms' | 'change'>) {
  return (
    <>
      <Check
        aria-label="指定第三方买方"
        checked={terms.buyerMode === 'designated'}
        onChange={({ target }) => change((work) => withDesignatedBuyer(work, target.checked))}
      >
        代采购 / 指定买方（请核对与当前客户的关系）
      </Check>
      {buyer &&
        (['name', 'address', 'contact'] as const).map((field) => (
          <Field key={field} label={buyerFields[field]}>
            <Input
              aria-label={`指定${buyerFields[field]}`}
              maxLength={buyerLengths[field]}
              value={buyer[field]}
              onChange={({ target }) =>
                change((work) => withBuyer(work, { ...buyer, [field]: target.value }))
              }
            />
          </Field>
        ))}
    </>
  );
}

interface UntouchedContactsProps {
  conversations: readonly ConversationChoice[];
  onChoose: (conversationId: string) => void;
}

/** A conversation is made for the contact, and nothing is sent. */
function UntouchedContacts({ conversations, onChoose }: UntouchedContactsProps) {
  const [isOpen, setIsOpen] = useState(false);
  const [contactId, setContactId] = useState('');
  const { data: contacts } = useQuery({ ...queries.contacts('all'), enabled: isOpen });
  const known = new Set(conversations.map((conversation) => conversation.contactId));
  const untouched = contacts?.filter(({ id }) => !known.has(id));
  const create = useMutation({
    mutationFn: apiClient.createContactConversation,
    onSuccess(conversation) {
      queryClient.setQueryData(
        queries.conversationChoices.queryKey,
        (rows) => rows && withRecord(rows, conversation),
      );
      onChoose(conversation.id);
      setContactId('');
      void refreshCustomerWork();
    },
  });
  return (
    <Fold title="使用尚无会话的联系人" open={isOpen} onToggle={setIsOpen}>
      <p className="note">
        选择联系人后，点击建立空会话，不会发送消息。当前报价仍需联系人所属渠道账号；完全离线的手输买方报价暂未支持。
      </p>
      {untouched?.length === 0 && (
        <p className="soft">暂无联系人。可先保存本次内部核算，再到通讯录建档；无需先发消息。</p>
      )}
      {isOpen && untouched && untouched.length > 0 && (
        <Field label="联系人">
          <Select
            aria-label="无会话联系人"
            value={contactId}
            onChange={({ target }) => setContactId(target.value)}
          >
            <option value="">请选择联系人</option>
            {untouched.map((contact) => (
              <option key={contact.id} value={contact.id}>
                {contactName(contact)} · {shownPhone(contact.phone)}
              </option>
            ))}
          </Select>
        </Field>
      )}
      {create.error && <AlertLine>{create.error.message}</AlertLine>}
      <div>
        <Button
          size="small"
          busy={create.isPending}
          disabled={!contactId}
          onClick={() => create.mutate(contactId)}
        >
          建立空会话并用于报价
        </Button>
      </div>
    </Fold>
  );
}
