import {
  type AuthenticationCreds,
  type BinaryNode,
  cleanMessage,
  decodeMessageNode,
  encodeWAMessage,
  proto,
  unpadRandomMax16,
  type WAMessage,
} from 'baileys';

/** Stands for the content of a message that has none, or that we have already. */
export const nothing = encodeWAMessage({});

/** The message as the library will hand it over. */
export function messageOf(
  stanza: BinaryNode,
  opened: Uint8Array,
  { me }: Pick<AuthenticationCreds, 'me'>,
): WAMessage {
  const ids = [me?.id ?? '', me?.lid ?? ''] as const;
  const { fullMessage } = decodeMessageNode(stanza, ...ids);
  const content = proto.Message.decode(unpadRandomMax16(opened));
  const message = { ...fullMessage, message: content.deviceSentMessage?.message ?? content } as WAMessage;
  cleanMessage(message, ...ids);
  return message;
}
