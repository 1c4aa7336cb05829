import type { PublishEvent, RealtimeEvent } from '../../../shared/realtime-event.ts';
import { TaskChains } from '../../../tools/task-chains.ts';
import type { Repository } from '../../db/repository.ts';

interface ConversationRowNeeds {
  repository: Pick<Repository, 'conversationOfAnyOwner'>;
  publish: PublishEvent;
}

/**
 * After each event that moves a conversation in the list, tells the pages how it stands there. They would have to read
 * the whole list to find out.
 */
export class ConversationRows {
  readonly #needs: ConversationRowNeeds;
  readonly #chains = new TaskChains();
  /** Will be read anyway, after what has happened by then. */
  readonly #waiting = new Set<string>();

  constructor(needs: ConversationRowNeeds) {
    this.#needs = needs;
  }

  readonly hear = (event: RealtimeEvent): void => {
    const id = movedConversation(event);
    if (!id || this.#waiting.has(id)) return;
    this.#waiting.add(id);
    // Pages also look at the whole list from time to time.
    this.#chains.run(id, () => this.#tell(id)).catch(() => {});
  };

  async #tell(id: string): Promise<void> {
    const { repository, publish } = this.#needs;
    this.#waiting.delete(id);
    const conversation = await repository.conversationOfAnyOwner(id);
    if (conversation) publish('conversation.upserted', conversation.accountId, conversation);
  }
}

/** History comes by the thousand, and has an event for all of a batch. */
function movedConversation({ eventType, data }: RealtimeEvent): string | undefined {
  switch (eventType) {
    case 'message.live':
    case 'message.revoked':
    case 'conversation.workflow.updated':
      return data.conversationId;
    case 'conversation.analysis.completed':
      // It suggests a next step to a conversation that has none.
      return data.analysis.conversationId;
    case 'message.accepted':
      // What the phone sent is live or history.
      return data.clientMessageId ? data.conversationId : undefined;
    case 'message.status.changed':
      // The first event of a message that never got as far as its channel. Receipts come later, and often.
      return data.status === 'delivered' || data.status === 'read' ? undefined : data.conversationId;
    default:
      return undefined;
  }
}
