/*
 * Shows the customer panel in one of three shapes: a modal on narrow layouts, a thin strip when
 * closed on wide ones, or a docked column beside the chat. The layout object decides which, and
 * its toggle is the one switch for them all. Typed but unsaved notes live here, above the panel,
 * and come back as partial changes merged into what is known.
 */
import { PanelRight, PanelRightClose } from 'lucide-react';
import { Suspense, useState } from 'react';
import type { Conversation, Message } from '../../../shared/types.ts';
import { Button, IconButton } from '../../ui/button.tsx';
import { Modal } from '../../ui/modal.tsx';
import { StatusLine } from '../../ui/notes.tsx';
import { onDemand } from '../../ui/on-demand.tsx';
import type { UnsavedNotes } from './client-facts.ts';
import styles from './client-panel.module.css';
import type { ClientPanelLayout } from './use-client-panel-layout.ts';

const ClientPanel = onDemand(async () => (await import('./client-panel.tsx')).ClientPanel);

interface ClientPanelFrameProps {
  layout: ClientPanelLayout;
  conversation: Conversation | undefined;
  messages: readonly Message[] | undefined;
  /** Points at a message in the chat. */
  onMessage: (messageId: string) => void;
}

/** What is known of the customer, beside the chat with them or over it. Made anew for each conversation. */
export function ClientPanelFrame({ layout, conversation, messages, onMessage }: ClientPanelFrameProps) {
  // The notes carry no conversation id, so reusing this component for another chat would bring the
  // old text along.
  const { isNarrow, isOpen, toggle } = layout;
  // It outlives the panel, which is closed for a look at the chat.
  const [notes, setNotes] = useState<UnsavedNotes>({
    newTask: { text: '' },
    blocker: undefined,
  });
  // Building this element mounts nothing; the panel's code and data are asked for once a branch
  // below renders it.
  const panel = conversation ? (
    <Suspense fallback={<StatusLine busy>正在打开客户档案…</StatusLine>}>
      <ClientPanel
        conversation={conversation}
        messages={messages ?? []}
        notes={notes}
        onNotes={(change) => setNotes((known) => ({ ...known, ...change }))}
        onMessage={(id) => {
          // The modal lies over the chat, so it closes first and the message can be seen.
          if (isNarrow) toggle();
          onMessage(id);
        }}
      />
    </Suspense>
  ) : (
    <p className={`soft ${styles.nobody}`}>选择客户后查看建议与商机</p>
  );
  if (isNarrow) {
    return (
      isOpen && (
        <Modal width="panel" title="客户档案" onClose={toggle}>
          {panel}
        </Modal>
      )
    );
  }
  // On a wide layout the closed panel leaves this strip, so there is still something to open it
  // with.
  if (!isOpen) {
    return (
      <button
        type="button"
        className={styles.strip}
        title="展开客户面板"
        aria-label="展开客户面板"
        onClick={toggle}
      >
        客户面板
      </button>
    );
  }
  return (
    <aside className={styles.docked} aria-label="客户档案">
      <header className={`spread ${styles.head}`}>
        <div>
          <p className="note">CLIENT DESK</p>
          <h2 className="title">客户档案</h2>
        </div>
        <IconButton label="收起客户面板" onClick={toggle}>
          <PanelRightClose />
        </IconButton>
      </header>
      {panel}
    </aside>
  );
}

/** Stands in the head of a chat that the panel has no room beside. */
export function ClientPanelButton({ isNarrow, isOpen, toggle }: ClientPanelLayout) {
  // Wide layouts have the strip and the docked header for toggling.
  if (!isNarrow) return null;
  return (
    <Button
      size="small"
      title="客户面板"
      aria-label={isOpen ? '折叠客户面板' : '展开客户面板'}
      onClick={toggle}
    >
      <PanelRight />
      客户
    </Button>
  );
}
