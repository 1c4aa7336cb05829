import { proto } from 'baileys';
import { expect, test } from 'vitest';
import { attachmentOf, mediaFromMessage } from './message-content.ts';
import { textFromMessage } from './message-text.ts';

const { MEDIA_ALBUM, HD_IMAGE_DUAL_UPLOAD } = proto.MessageAssociation.AssociationType;
const { MESSAGE_EDIT, REVOKE } = proto.Message.ProtocolMessage.Type;
const vcard = 'BEGIN:VCARD\r\nitem1.TEL;type=CELL;waid=551199:+55 11 99\r\nTEL:+49 30 1\r\nEND:VCARD';

const part = (associationType: proto.MessageAssociation.AssociationType): proto.IMessage => ({
  associatedChildMessage: {
    message: { imageMessage: {}, messageContextInfo: { messageAssociation: { associationType } } },
  },
});
const corrected = (editedMessage: proto.IMessage): proto.IMessage => ({
  editedMessage: { message: { protocolMessage: { type: MESSAGE_EDIT, editedMessage } } },
});

const cases: [name: string, message: proto.IMessage, body: string | undefined, messageType?: string][] = [
  [
    'the words beside a file',
    {
      documentWithCaptionMessage: {
        message: { documentMessage: { fileName: 'PO.pdf', caption: '5000, not 500' } },
      },
    },
    '5000, not 500',
    'file',
  ],
  ['a file without words', { documentMessage: { fileName: 'PO.pdf', caption: '' } }, 'PO.pdf', 'file'],
  ['a picture with an empty caption', { imageMessage: { caption: '' } }, '', 'image'],
  ['a round video', { ptvMessage: {} }, '[视频]', 'video'],
  ['a picture of an album', part(MEDIA_ALBUM), '[图片]', 'image'],
  ['the same picture in high quality', part(HD_IMAGE_DUAL_UPLOAD), undefined],
  ['a correction', corrected({ extendedTextMessage: { text: '50' } }), '✎ 50', 'text'],
  ['a corrected caption', corrected({ imageMessage: { caption: 'this one' } }), '✎ this one', 'text'],
  ['a customer’s deletion', { protocolMessage: { type: REVOKE, key: { id: 'X' } } }, undefined],
  [
    'a place',
    { locationMessage: { name: 'Port', address: '', degreesLatitude: 0, degreesLongitude: 9.5 } },
    '[位置] Port · 0 · 9.5',
    'system',
  ],
  ['a contact', { contactMessage: { displayName: 'Li', vcard } }, '[联系人] Li +55 11 99 +49 30 1', 'system'],
  [
    'contacts',
    { contactsArrayMessage: { contacts: [{ displayName: 'Li', vcard: 'TEL:1' }, {}] } },
    '[联系人] Li 1、未命名联系人',
    'system',
  ],
  ['an order', { orderMessage: { itemCount: 3, message: 'By sea' } }, '[订单] 3 个商品 · By sea', 'system'],
  ['a product', { productMessage: { product: { title: 'Lamp A1' } } }, '[商品] Lamp A1', 'system'],
  ['a sticker', { stickerMessage: {} }, undefined],
  ['a poll', { pollCreationMessage: { name: 'Red?' } }, undefined],
];

test.each(cases)('%s', (_name, given, body, messageType) => {
  const message = proto.Message.decode(proto.Message.encode(given).finish());
  expect(textFromMessage(message) ?? undefined).toEqual(messageType && { body, messageType });
  const hasFile = ['file', 'image', 'video'].includes(messageType ?? '');
  expect(attachmentOf(message) !== null).toBe(hasFile);
  if (messageType === 'file') expect(mediaFromMessage(message, 'ID')?.fileName).toBe('PO.pdf');
});
