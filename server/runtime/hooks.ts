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
  /** Stop what works on an account by itself, before its records go. */
  beforeAccountRemoval: NonNullable<AccountRemovalNeeds['beforeDelete']>[];
  /** Drop what stands in files of their own. Asked again after a failure. */
  afterAccountRemoval: ((removed: RemovedAccount) => Promise<void>)[];
  /** The quotations that are being written, which go with their account. */
  quotationDrafts?: QuotationDrafts;
  /** Whether a trade document may still leave. The queue has been loaded when its feature starts. */
  documents?: DocumentChecks;
}
