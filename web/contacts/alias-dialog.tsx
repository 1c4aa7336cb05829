import type { Conversation } from '../../shared/types.ts';
import { Button } from '../ui/button.tsx';
import { Field, Input } from '../ui/field.tsx';
import { LatinText } from '../ui/latin-text.tsx';
import { Modal } from '../ui/modal.tsx';
import { AlertLine } from '../ui/notes.tsx';
import { ALIAS_LIMIT, useAliasForm } from './use-alias-form.ts';

interface AliasDialogProps {
  conversation: Conversation;
  onClose: () => void;
}

/** What the owner calls the customer of this chat. */
export function AliasDialog({ conversation, onClose }: AliasDialogProps) {
  const { contactId, contactAlias, contactDisplayName, contactPhone } = conversation;
  const form = useAliasForm({ id: contactId, alias: contactAlias }, onClose);
  return (
    <Modal
      title="修改客户备注"
      width="small"
      locked={form.busy}
      onClose={onClose}
      onSubmit={form.save}
      actions={
        <>
          <Button disabled={form.busy} onClick={onClose}>
            取消
          </Button>
          <Button type="submit" kind="primary" busy={form.busy}>
            保存备注
          </Button>
        </>
      }
    >
      <p className="soft">
        WhatsApp 名称：
        <LatinText text={contactDisplayName || contactPhone} />
      </p>
      <Field label="本地备注" hint="仅自己可见。清空后显示 WhatsApp 名称，不会修改对方资料。">
        <Input
          autoFocus
          aria-label="客户备注"
          maxLength={ALIAS_LIMIT}
          placeholder="例如：美国客户 - ABC 贸易"
          value={form.alias}
          onChange={(event) => form.type(event.target.value)}
        />
      </Field>
      {form.error && <AlertLine>{form.error.message}</AlertLine>}
    </Modal>
  );
}
