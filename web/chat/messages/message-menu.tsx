import { Copy, ListTodo, Undo2 } from 'lucide-react';
import type { Account, Message } from '../../../shared/types.ts';
import { ContextMenu } from '../../ui/context-menu.tsx';
import type { MenuItem } from '../../ui/menu.tsx';

interface MessageMenuProps {
  account: Account;
  message: Message;
  /** Of this message, as the user marked it. */
  selectedText: string;
  x: number;
  y: number;
  isRevoking: boolean;
  onCopy: (messageId: string, text: string) => void;
  onSetNextStep: ((message: Message) => void) | undefined;
  onRevoke: (message: Message) => void;
  onClose: () => void;
}

export function MessageMenu({
  account,
  message,
  selectedText,
  x,
  y,
  isRevoking,
  onCopy,
  onSetNextStep,
  onRevoke,
  onClose,
}: MessageMenuProps) {
  const text = selectedText || message.body;
  const items: MenuItem[] = [
    {
      label: selectedText ? '复制选中文字' : '复制消息',
      icon: <Copy />,
      disabled: !text,
      action: () => onCopy(message.id, text),
    },
  ];
  if (onSetNextStep) {
    items.push({ label: '设为下一步', icon: <ListTodo />, action: () => onSetNextStep(message) });
  }
  if (canRevoke(account, message)) {
    items.push({
      label: '撤回消息…',
      icon: <Undo2 />,
      disabled: isRevoking,
      action: () => onRevoke(message),
    });
  }
  return <ContextMenu x={x} y={y} items={items} onClose={onClose} />;
}

/** Only WhatsApp Web takes messages back, and only those that left through it. */
function canRevoke(account: Account, message: Message): boolean {
  const { direction, status, providerMessageId, revokedAt, imported } = message;
  const hasLeft = direction === 'outbound' && providerMessageId !== null && status !== 'failed';
  return account.provider === 'whatsapp_web' && hasLeft && !revokedAt && !imported;
}
