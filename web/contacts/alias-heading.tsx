import { Suspense, useState } from 'react';
import type { Conversation } from '../../shared/types.ts';
import { LatinText } from '../ui/latin-text.tsx';
import { onDemand } from '../ui/on-demand.tsx';
import styles from './alias-heading.module.css';

const AliasDialog = onDemand(async () => (await import('./alias-dialog.tsx')).AliasDialog);

/** Who the chat is with; a press changes what the owner calls them. */
export function AliasHeading({ conversation }: { conversation: Conversation }) {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <>
      <h2 className="heading row">
        <button
          type="button"
          className={`${styles.name} clip`}
          aria-label={`${conversation.contactName}：修改客户备注`}
          title="修改备注"
          onClick={() => setIsOpen(true)}
        >
          <LatinText text={conversation.contactName} />
        </button>
      </h2>
      {isOpen && (
        <Suspense>
          <AliasDialog conversation={conversation} onClose={() => setIsOpen(false)} />
        </Suspense>
      )}
    </>
  );
}
