import { ChevronDown } from 'lucide-react';
import { MenuButton } from '../../ui/menu.tsx';
import { Chip, Chips } from '../../ui/segments.tsx';
import type { ConversationFilter } from '../visible-conversations.ts';

const always = { all: '全部', unread: '未读', followup: '待跟进' };
const seldom = { archived: '已归档', removed: '已移除' };

interface ConversationFilterBarProps {
  value: ConversationFilter;
  /** How many chats hold unread messages: in the list they can stand far down. */
  unreadCount: number;
  onChange: (filter: ConversationFilter) => void;
}

export function ConversationFilterBar({ value, unreadCount, onChange }: ConversationFilterBarProps) {
  const chosenSeldom = value === 'archived' || value === 'removed' ? seldom[value] : undefined;
  return (
    <Chips label="筛选会话">
      {entries(always).map(([filter, label]) => (
        <Chip
          key={filter}
          aria-pressed={filter === value}
          title={filter === 'unread' && unreadCount > 0 ? `${unreadCount} 个会话有未读消息` : undefined}
          onClick={() => onChange(filter)}
        >
          {label}
          {filter === 'unread' && unreadCount > 0 && <span aria-hidden="true">{unreadCount}</span>}
        </Chip>
      ))}
      <MenuButton
        items={entries(seldom).map(([filter, label]) => ({ label, action: () => onChange(filter) }))}
      >
        <Chip aria-label="更多会话筛选" aria-pressed={chosenSeldom !== undefined}>
          {chosenSeldom ?? '更多'}
          <ChevronDown />
        </Chip>
      </MenuButton>
    </Chips>
  );
}

function entries<Key extends string>(labels: Record<Key, string>) {
  return Object.entries(labels) as [Key, string][];
}
