import type { Message } from '../../shared/types.ts';
import type {
  AccountRemovalNeeds,
  QuotationDrafts,
  RemovedAccount,
} from '../services/accounts/account-removal.ts';
import type { AfterSendStep, DocumentChecks } from '../services/sending/queue-state.ts';

/**
 * Where a feature takes part in what the services of the foundation do. It adds itself while it is built. Beside these,
 * `channels.setReception` lets AI reception guard what is sent, and `hub.events` tells everybody what happens.
 */
export interface Hooks {
  /** Hear what a customer wrote to an official number or in the demo. Nobody waits for them. */
  inbound: ((message: Message) => void)[];
  /** Follow each message that has left. The queue's file counts them, so a new one goes to the end. */
  afterSend: AfterSendStep[];
  /** Let go of a chat that the user has deleted. Its messages stay, and the customer's next one brings it back. */
  afterConversationRemoval: ((owner: string, conversationId: string) => Promise<void>)[];
  /** Stop what works on an account by itself, before its records go. It may still have to go on. */
  beforeAccountRemoval: NonNullable<AccountRemovalNeeds['beforeDelete']>[];
  /** Go on: the removal was refused at the last moment. */
  afterRefusedRemoval: ((accountId: string) => Promise<void>)[];
  /** Drop what stands in files of their own. Asked again after a failure. */
  afterAccountRemoval: ((removed: RemovedAccount) => Promise<void>)[];
  /** The quotations that are being written, which go with their account. */
  quotationDrafts?: QuotationDrafts;
  /** Whether a trade document may still leave. The queue has been loaded when its feature starts. */
  documents?: DocumentChecks;
}
