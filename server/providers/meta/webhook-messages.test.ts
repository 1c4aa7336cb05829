import { expect, test } from 'vitest';
import { inboundMessageContent, type MetaMessage } from './webhook-messages.ts';

test.each<[message: MetaMessage, messageType: string, body: string]>([
  [{ type: 'text', text: { body: ' Hello ' } }, 'text', 'Hello'],
  [{ type: 'text', text: { body: '  ' } }, 'text', '[空文本消息]'],
  [{ type: 'image', image: { caption: ' Sample ' } }, 'image', 'Sample'],
  [{ type: 'image', image: {} }, 'image', '[图片]'],
  [{ type: 'video' }, 'video', '[视频]'],
  [{ type: 'audio', audio: { voice: true } }, 'audio', '[语音消息]'],
  [{ type: 'audio', audio: {} }, 'audio', '[音频]'],
  [{ type: 'document', document: { caption: 'Our order', filename: 'a.pdf' } }, 'file', 'Our order'],
  [{ type: 'document', document: { filename: 'a.pdf' } }, 'file', '[文档] a.pdf'],
  [{ type: 'document' }, 'file', '[文档] 未命名文件'],
  [{ type: 'sticker', sticker: { animated: true } }, 'image', '[动态贴纸]'],
  [{ type: 'sticker', sticker: {} }, 'image', '[贴纸]'],
  [{ type: 'location', location: { latitude: 0, longitude: 9.5 } }, 'system', '[位置] 0 · 9.5'],
  [{ type: 'location', location: { name: 'Port', address: '' } }, 'system', '[位置] Port'],
  [
    {
      type: 'contacts',
      contacts: [
        { name: { formatted_name: 'Ana' }, phones: [{ phone: '+34 600 1' }, { phone: '+34 91 2' }] },
        {},
        { name: { formatted_name: 'Li' } },
      ],
    },
    'system',
    '[联系人] Ana +34 600 1 +34 91 2、Li',
  ],
  [{ type: 'contacts', contacts: [{}] }, 'system', '[联系人] 未命名联系人'],
  [
    { type: 'interactive', interactive: { button_reply: { id: 'a', title: 'Yes' } } },
    'text',
    '[交互回复] Yes',
  ],
  [{ type: 'interactive', interactive: { list_reply: { id: 'a' } } }, 'text', '[交互回复] a'],
  [{ type: 'interactive' }, 'text', '[交互回复] 未知选项'],
  [{ type: 'button', button: { payload: 'buy' } }, 'text', '[按钮回复] buy'],
  [{ type: 'reaction', reaction: { message_id: 'w1', emoji: '👍' } }, 'system', '[回应 w1] 👍'],
  [{ type: 'reaction', reaction: {} }, 'system', '[回应 ] 已移除'],
  [
    {
      type: 'order',
      order: {
        text: 'Before May',
        product_items: [{ product_retailer_id: 'A-1', quantity: 200, item_price: 3.5, currency: 'USD' }],
      },
    },
    'system',
    '[订单] 1 个商品 · A-1 × 200 (3.5 USD) · Before May',
  ],
  [{ type: 'order', order: { text: '', product_items: [{}, {}] } }, 'system', '[订单] 2 个商品'],
  [
    { type: 'system', system: { type: 'user_changed_number', body: 'User Ana changed from 34 to 351' } },
    'system',
    '[system消息] User Ana changed from 34 to 351',
  ],
  [{ type: 'unsupported' }, 'system', '[Meta 不支持的消息] 请在手机端查看'],
  [
    { type: 'poll', errors: [{ title: 'Unknown kind' }, { code: 131051 }] },
    'system',
    '[Meta 不支持的消息] Unknown kind；131051',
  ],
  [{ type: 'poll' }, 'system', '[poll消息]'],
  [{}, 'system', '[未知消息]'],
])('%o', (message, messageType, body) => {
  expect(inboundMessageContent(message)).toEqual({ messageType, body });
});
