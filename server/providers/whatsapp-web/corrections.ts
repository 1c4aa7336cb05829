import { createHash, hkdfSync } from 'node:crypto';
import { aesDecryptGCM, jidNormalizedUser, normalizeMessageContent, proto, type WAMessage } from 'baileys';
import { keepForAWhile, readCopy } from './kept-copies.ts';
import type { Session } from './sessions.ts';

// What somebody corrects comes sealed with a secret that came with the first message.

const { MESSAGE_EDIT } = proto.Message.ProtocolMessage.Type;

export async function keepSecret(session: Session, { key, message }: WAMessage): Promise<void> {
  const secret = message?.messageContextInfo?.messageSecret;
  if (!secret?.length || !key.id) return;
  await keepForAWhile(session, 'message-secret', secretId(key.id), Buffer.from(secret));
}

/** Opens a correction. It stays sealed where the first message came before this device was linked, or too long ago. */
export async function openCorrection(session: Session, item: WAMessage): Promise<WAMessage> {
  const sealed = normalizeMessageContent(item.message ?? undefined)?.secretEncryptedMessage;
  const { targetMessageKey, encPayload, encIv } = sealed ?? {};
  if (!targetMessageKey?.id || !encPayload || !encIv) return item;
  const secret = await readCopy<Buffer>(session, 'message-secret', secretId(targetMessageKey.id));
  if (!secret) return item;
  for (const author of await authorsOf(session, item)) {
    const purpose = `${targetMessageKey.id}${author}${author}Message Edit`;
    const opener = Buffer.from(hkdfSync('sha256', secret, '', purpose, 32));
    try {
      const opened = proto.Message.decode(aesDecryptGCM(encPayload, opener, encIv, Buffer.alloc(0)));
      return { ...item, message: asCorrection(opened) };
    } catch {
      // Sealed under the author's other address.
    }
  }
  return item;
}

function secretId(messageId: string): string {
  return createHash('sha256').update(messageId).digest('hex');
}

/** Both addresses of who wrote it: nothing tells which of them is part of the seal. */
async function authorsOf({ socket }: Session, { key }: WAMessage): Promise<Set<string>> {
  const me = socket?.authState.creds.me;
  const known = key.fromMe ? [me?.id, me?.lid] : [key.remoteJid, key.remoteJidAlt];
  const hidden = await socket?.signalRepository.lidMapping.getLIDForPN(known[0] ?? '');
  return new Set([...known, hidden].flatMap((jid) => (jid ? jidNormalizedUser(jid) : [])));
}

/** Some phones seal the new text alone. */
function asCorrection(opened: proto.IMessage): proto.IMessage {
  const isCorrection = normalizeMessageContent(opened)?.protocolMessage?.type === MESSAGE_EDIT;
  return isCorrection ? opened : { protocolMessage: { type: MESSAGE_EDIT, editedMessage: opened } };
}
