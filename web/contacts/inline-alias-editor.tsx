import { type KeyboardEvent, useEffect, useRef } from 'react';
import { contactName } from '../../shared/contacts/contact-list.ts';
import type { Contact } from '../../shared/types.ts';
import { Input } from '../ui/field.tsx';
import { LatinText } from '../ui/latin-text.tsx';
import { AlertLine } from '../ui/notes.tsx';
import styles from './inline-alias-editor.module.css';
import { ALIAS_LIMIT, useAliasForm } from './use-alias-form.ts';

interface InlineAliasEditorProps {
  contact: Contact;
  editing: boolean;
  onEdit: () => void;
  onDone: () => void;
  /** Shows the alias alone: the contact's own name stands elsewhere. */
  aliasOnly?: boolean;
}

/** A contact's name; a double-click makes a field of it. */
export function InlineAliasEditor({ editing, ...rest }: InlineAliasEditorProps) {
  if (editing) return <AliasField key={rest.contact.id} contact={rest.contact} onDone={rest.onDone} />;
  return <AliasText {...rest} />;
}

function AliasText({ contact, onEdit, aliasOnly }: Omit<InlineAliasEditorProps, 'editing' | 'onDone'>) {
  const alias = contact.alias.trim();
  const name = aliasOnly ? alias || '—' : contactName(contact);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: a short cut; the contact's menu offers the same.
    <span className={`${styles.name} clip`} title={`${name} · 双击修改备注`} onDoubleClick={onEdit}>
      <span className={aliasOnly ? undefined : 'strong'}>
        <LatinText text={name} />
      </span>
      {!aliasOnly && alias && (
        <span className={styles.own}>
          <LatinText text={contact.displayName} />
        </span>
      )}
    </span>
  );
}

/** Enter and leaving the field save, Escape doesn't. */
function AliasField({ contact, onDone }: { contact: Contact; onDone: () => void }) {
  const input = useRef<HTMLInputElement>(null);
  const { alias, type, save, dirty, busy, error } = useAliasForm(contact, onDone);
  /** Enter is followed by leaving the field: what ended editing must not end it once more. */
  const isLeaving = useRef(false);

  useEffect(() => {
    input.current?.focus({ preventScroll: true });
    input.current?.select();
  }, []);

  useEffect(() => {
    if (!error) return;
    isLeaving.current = false;
    input.current?.focus();
  }, [error]);

  function leave(isSaving: boolean) {
    if (isLeaving.current) return;
    isLeaving.current = true;
    if (isSaving && dirty && alias.trim() !== contact.alias) save();
    else onDone();
  }

  function onKeyDown(event: KeyboardEvent) {
    if (event.key === 'Enter') leave(true);
    if (event.key === 'Escape') leave(false);
  }

  return (
    <span>
      <Input
        ref={input}
        aria-label={`修改 ${contactName(contact)} 的备注`}
        maxLength={ALIAS_LIMIT}
        value={alias}
        disabled={busy}
        onChange={(event) => type(event.target.value)}
        onBlur={() => leave(true)}
        onKeyDown={onKeyDown}
      />
      {error && <AlertLine>{error.message}</AlertLine>}
    </span>
  );
}
