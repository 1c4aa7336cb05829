import { Plus } from 'lucide-react';
import { Suspense, useState } from 'react';
import { Button } from '../ui/button.tsx';
import { onDemand } from '../ui/on-demand.tsx';

const NewChatDialog = onDemand(async () => (await import('./new-chat-dialog.tsx')).NewChatDialog);

export function NewChatButton({ accountId }: { accountId: string }) {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <>
      <Button size="small" aria-label="新建聊天：开始聊天" onClick={() => setIsOpen(true)}>
        <Plus />
        新建聊天
      </Button>
      {isOpen && (
        <Suspense>
          <NewChatDialog accountId={accountId} onClose={() => setIsOpen(false)} />
        </Suspense>
      )}
    </>
  );
}
