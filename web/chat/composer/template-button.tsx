import { LayoutTemplate } from 'lucide-react';
import { Suspense, useState } from 'react';
import type { Account, Conversation } from '../../../shared/types.ts';
import { IconButton } from '../../ui/button.tsx';
import { onDemand } from '../../ui/on-demand.tsx';

const TemplateMessageForm = onDemand(
  async () => (await import('./template-message-form.tsx')).TemplateMessageForm,
);

interface TemplateButtonProps {
  account: Account;
  conversation: Conversation;
  disabled: boolean;
}

/** On an official account only templates reach customers who have not written for a day. */
export function TemplateButton({ account, conversation, disabled }: TemplateButtonProps) {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <>
      <IconButton label="发送已审核模板" disabled={disabled} onClick={() => setIsOpen(true)}>
        <LayoutTemplate />
      </IconButton>
      {isOpen && (
        <Suspense>
          <TemplateMessageForm
            account={account}
            conversation={conversation}
            onClose={() => setIsOpen(false)}
          />
        </Suspense>
      )}
    </>
  );
}
