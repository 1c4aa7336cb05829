import { getContentType, normalizeMessageContent, proto, type WAMessage } from 'baileys';
import { correctionOpening, hiddenCorrection } from '../../../shared/messages/correction.ts';
import { joined } from '../told-parts.ts';

// What the chat shows of a message. Places, contacts and orders are worded as on the official channel.

export type Content = proto.IMessage | null | undefined;

interface ShownText {
  body: string;
  messageType: string;
}

const { MESSAGE_EDIT, REVOKE } = proto.Message.ProtocolMessage.Type;
const SEALED_EDIT = proto.Message.SecretEncryptedMessage.SecretEncType.MESSAGE_EDIT;

const associations = proto.MessageAssociation.AssociationType;
/** The same picture once more: in high quality, or moving. */
const doubles: unknown[] = [
  associations.HD_IMAGE_DUAL_UPLOAD,
  associations.HD_VIDEO_DUAL_UPLOAD,
  associations.HEVC_VIDEO_DUAL_UPLOAD,
  associations.MOTION_PHOTO,
];

/** What a message holds, out of its wrappers; null for the double of another. */
export function contentOf(message: Content): proto.IMessage | null {
  const content = normalizeMessageContent(message ?? undefined);
  const isDouble = [message, message?.associatedChildMessage?.message, content].some((part) =>
    doubles.includes(part?.messageContextInfo?.messageAssociation?.associationType),
  );
  if (!content || isDouble) return null;
  // A round one.
  return content.ptvMessage ? { videoMessage: content.ptvMessage } : content;
}

/** The text by which the message is shown, and its kind; null for everything that is not shown. */
export function textFromMessage(message: Content): ShownText | null {
  const content = contentOf(message);
  const sealed = content?.secretEncryptedMessage;
  if (sealed) {
    return sealed.secretEncType === SEALED_EDIT ? { body: hiddenCorrection, messageType: 'system' } : null;
  }
  const { type, editedMessage } = content?.protocolMessage ?? {};
  if (type !== MESSAGE_EDIT) return textOf(content);
  const corrected = textOf(contentOf(editedMessage));
  return corrected && { body: correctionOpening + corrected.body, messageType: 'text' };
}

function textOf(content: proto.IMessage | null): ShownText | null {
  if (!content || !getContentType(content)) return null;
  const text = content.conversation || content.extendedTextMessage?.text;
  if (text) return { body: text, messageType: 'text' };
  const { imageMessage: image, videoMessage: video, documentMessage: file, audioMessage: audio } = content;
  if (image) return { body: image.caption ?? '[图片]', messageType: 'image' };
  if (video) return { body: video.caption ?? '[视频]', messageType: 'video' };
  if (file) return { body: file.caption || file.fileName || '[文件]', messageType: 'file' };
  if (audio) return { body: '[语音消息]', messageType: 'audio' };
  const choice = content.buttonsResponseMessage?.selectedDisplayText || content.listResponseMessage?.title;
  if (choice) return { body: choice, messageType: 'text' };
  const told = toldInWords(content);
  return told ? { body: told, messageType: 'system' } : null;
}

function toldInWords(content: proto.IMessage): string | undefined {
  const { locationMessage: place, liveLocationMessage: live, orderMessage: order, productMessage } = content;
  if (place) {
    return `[位置] ${joined(place.name, place.address, place.degreesLatitude, place.degreesLongitude, place.comment)}`;
  }
  if (live) return `[位置] ${joined(live.degreesLatitude, live.degreesLongitude, live.caption)}`;
  if (order) return `[订单] ${joined(`${order.itemCount ?? 0} 个商品`, order.message)}`;
  if (productMessage) {
    return `[商品] ${joined(productMessage.product?.title || '未命名商品', productMessage.body)}`;
  }
  const contacts =
    content.contactsArrayMessage?.contacts ?? (content.contactMessage && [content.contactMessage]);
  return contacts ? `[联系人] ${contacts.map(cardText).join('、') || '未命名联系人'}` : undefined;
}

function cardText({ displayName, vcard }: proto.Message.IContactMessage): string {
  const numbers = [...(vcard ?? '').matchAll(/^(?:[\w-]+\.)?TEL[^:\r\n]*:([^\r\n]+)/gim)];
  return [displayName || '未命名联系人', ...numbers.map(([, number = '']) => number.trim())].join(' ');
}

/** The id of the message that the user has deleted for everyone on the phone. */
export function withdrawnId({ key, message, status }: WAMessage): string | undefined {
  const { type, key: withdrawn } = contentOf(message)?.protocolMessage ?? {};
  // A pending one comes from the library itself: it was withdrawn here, and WhatsApp has not agreed yet.
  const isFromPhone = key.fromMe && status !== proto.WebMessageInfo.Status.PENDING;
  return (isFromPhone && type === REVOKE && withdrawn?.id) || undefined;
}
