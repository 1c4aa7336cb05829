import { useEffect, useSyncExternalStore } from 'react';
import type { Message } from '../../shared/types.ts';
import { outgoingSends } from './outgoing-sends.ts';

/** Looks for a text that seems to have failed among the messages of its conversation, whichever comes first. */
export function useArrivedText(
  account: string,
  conversation: string,
  messages: readonly Message[] | undefined,
): void {
  const { failedText } = useSyncExternalStore(
    (listener) => outgoingSends.subscribe(account, conversation, listener),
    () => outgoingSends.read(account, conversation),
  );
  useEffect(() => {
    if (failedText && messages) outgoingSends.recognise(account, conversation, messages);
  }, [failedText, messages, account, conversation]);
}
