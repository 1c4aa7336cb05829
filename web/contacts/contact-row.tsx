import { Ellipsis } from 'lucide-react';
import type { MouseEvent, Ref } from 'react';
import { missingCustomer } from '../../shared/data-health/customer-gaps.ts';
import type { Contact } from '../../shared/types.ts';
import { Avatar } from '../ui/avatar.tsx';
import { Button, IconButton, TextButton } from '../ui/button.tsx';
import { LatinText } from '../ui/latin-text.tsx';
import { shownName } from './contact-filters.ts';
import styles from './contact-row.module.css';
import { InlineAliasEditor } from './inline-alias-editor.tsx';
import { WhatsAppWebLink } from './whatsapp-web-link.tsx';

interface ContactRowProps {
  ref: Ref<HTMLLIElement>;
  /** Its place in the list. */
  index: number;
  contact: Contact;
  /** Told together with what is missing, where the contacts of all accounts stand. */
  accountName?: string | undefined;
  isEditingAlias: boolean;
  onEditAlias: (isEditing: boolean) => void;
  onCompleteDetails: () => void;
  isOpeningChat: boolean;
  onOpenChat: () => void;
  onMenu: (x: number, y: number) => void;
}

export function ContactRow({
  ref,
  index,
  contact,
  accountName,
  isEditingAlias,
  onEditAlias,
  onCompleteDetails,
  isOpeningChat,
  onOpenChat,
  onMenu,
}: ContactRowProps) {
  const { phone, alias, providerContactId, avatarUrl } = contact;
  const name = shownName(contact);

  function openMenuAtPointer(event: MouseEvent) {
    event.preventDefault();
    onMenu(event.clientX, event.clientY);
  }

  function openMenuBelow({ currentTarget }: MouseEvent) {
    const { right, bottom } = currentTarget.getBoundingClientRect();
    onMenu(right, bottom);
  }

  return (
    <li ref={ref} data-index={index} className={styles.row} onContextMenu={openMenuAtPointer}>
      <Avatar name={name} person={phone || providerContactId} url={avatarUrl} size={40} />
      <div className={styles.text}>
        <h2 className="strong clip" title={name}>
          {name === phone ? <WhatsAppWebLink phone={phone} /> : <LatinText text={name} />}
        </h2>
        {name !== phone && (
          <p className="note clip">
            <WhatsAppWebLink phone={phone} />
          </p>
        )}
        {accountName !== undefined && (
          <p className="note">
            {accountName} · {missingCustomer(contact).join(' / ')}{' '}
            <TextButton onClick={onCompleteDetails}>补资料</TextButton>
          </p>
        )}
      </div>
      {(alias.trim() || isEditingAlias) && (
        <div className={styles.alias}>
          本机备注：
          <InlineAliasEditor
            aliasOnly
            contact={contact}
            editing={isEditingAlias}
            onEdit={() => onEditAlias(true)}
            onDone={() => onEditAlias(false)}
          />
        </div>
      )}
      <Button size="small" title="开始聊天" disabled={isOpeningChat} onClick={onOpenChat}>
        开始聊天
      </Button>
      <IconButton label={`管理 ${name}`} size="small" onClick={openMenuBelow}>
        <Ellipsis />
      </IconButton>
    </li>
  );
}
