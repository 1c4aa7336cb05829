import { SearchField } from '../../ui/field.tsx';
import { Segments } from '../../ui/segments.tsx';

export type SearchScope = 'conversations' | 'messages';

interface SearchScopeSwitchProps {
  scope: SearchScope;
  query: string;
  canSearchMessages: boolean;
  onScopeChange: (scope: SearchScope) => void;
  onQueryChange: (query: string) => void;
}

/** One search field, for the list or for the messages of the open conversation. */
export function SearchScopeSwitch({
  scope,
  query,
  canSearchMessages,
  onScopeChange,
  onQueryChange,
}: SearchScopeSwitchProps) {
  return (
    <>
      <Segments
        label="搜索范围"
        value={scope}
        onChange={onScopeChange}
        options={[
          { value: 'conversations', label: '找会话' },
          {
            value: 'messages',
            label: '搜聊天记录',
            disabled: !canSearchMessages,
            title: canSearchMessages ? '搜索当前聊天原文与译文' : '请先选择一个会话',
          },
        ]}
      />
      <SearchField
        label="统一搜索"
        placeholder={scope === 'messages' ? '搜索当前聊天原文与译文' : '搜索姓名、号码或最近消息'}
        value={query}
        onChange={onQueryChange}
      />
    </>
  );
}
