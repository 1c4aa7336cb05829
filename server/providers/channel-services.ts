import type { PublishEvent } from '../../shared/realtime-event.ts';
import type { Message } from '../../shared/types.ts';
import type { Repository } from '../db/repository.ts';

/** What the channels ask of the rest of the server. An optional member belongs to a feature that may be absent. */
export interface ChannelServices {
  repository: Repository;
  publish: PublishEvent;
  /** Translates what a customer wrote, if the owner wants that. */
  translateIncoming?: (message: Message) => Promise<unknown>;
  /** Hands over what a customer wrote to those who answer by themselves. */
  onInbound?: (message: Message) => void;
}
