import type { PublishEvent } from '../../shared/realtime-event.ts';
import type { Message } from '../../shared/types.ts';
import type { Repository } from '../db/repository.ts';

/** What the channels ask of the rest of the server. An optional member belongs to a feature that may be absent. */
export interface ChannelServices {
  repository: Repository;
  publish: PublishEvent;
  /** Translates what a customer wrote, if the owner wants that. */
  translateIncoming?: (message: Message) => Promise<unknown>;
  /** For a sent message of which the channel has reported since. */
  onReport?: (message: Message) => Promise<void>;
  /** For what a customer wrote on Meta or in the demo. WhatsApp Web never calls it: all three publish "message.live". */
  onInbound?: (message: Message) => void;
}
