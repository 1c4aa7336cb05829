import { randomBytes } from 'node:crypto';
import { aesEncryptGCM, hkdf, proto } from 'baileys';

interface FirstMessage {
  id: string;
  /** What came with it. */
  secret: Uint8Array;
  /** Under which of the two addresses its sender seals. */
  author: string;
}

/** A new text for an earlier message, as phones send it. */
export function sealedCorrection({ id, secret, author }: FirstMessage, text: string): proto.IMessage {
  const key = { id, remoteJid: author, fromMe: true };
  const type = proto.Message.ProtocolMessage.Type.MESSAGE_EDIT;
  const content = proto.Message.encode({
    protocolMessage: { key, type, editedMessage: { conversation: text } },
  }).finish();
  const encIv = randomBytes(12);
  const sealer = Buffer.from(hkdf(secret, 32, { info: `${id}${author}${author}Message Edit` }));
  return {
    secretEncryptedMessage: {
      targetMessageKey: key,
      secretEncType: proto.Message.SecretEncryptedMessage.SecretEncType.MESSAGE_EDIT,
      encIv,
      encPayload: aesEncryptGCM(content, sealer, encIv, Buffer.alloc(0)),
    },
  };
}
