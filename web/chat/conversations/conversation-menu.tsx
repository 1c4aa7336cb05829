import { Archive, ArchiveRestore, MailOpen, RotateCcw, Trash2 } from 'lucide-react';
import type { ConversationListAction } from '../../../shared/conversations/conversation-inputs.ts';
import type { Conversation } from '../../../shared/types.ts';
import { ContextMenu } from '../../ui/context-menu.tsx';
import type { MenuItem } from '../../ui/menu.tsx';

interface ConversationMenuProps {
  conversation: Conversation;
  x: number;
  y: number;
  onAction: (action: ConversationListAction) => void;
  /** The user is asked first. */
  onRemove: () => void;
  onClose: () => void;
}

export function ConversationMenu({ conversation, x, y, onAction, onRemove, onClose }: ConversationMenuProps) {
  const { hiddenAt, archivedAt } = conversation;
  const ofRemoved: MenuItem[] = [
    { label: '恢复会话', icon: <RotateCcw />, action: () => onAction('restore') },
    { label: '永久移除会话记录', icon: <Trash2 />, kind: 'danger', action: onRemove },
  ];
  const ofListed: MenuItem[] = [
    { label: '删除会话', icon: <Trash2 />, action: onRemove },
    { label: '标记未读', icon: <MailOpen />, action: () => onAction('unread') },
    archivedAt
      ? { label: '取消归档', icon: <ArchiveRestore />, action: () => onAction('unarchive') }
      : { label: '归档', icon: <Archive />, action: () => onAction('archive') },
  ];
  return <ContextMenu x={x} y={y} items={hiddenAt ? ofRemoved : ofListed} onClose={onClose} />;
}
