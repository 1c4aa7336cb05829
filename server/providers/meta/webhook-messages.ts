import { reactionOpening } from '../../../shared/messages/reaction.ts';
import { joined } from '../told-parts.ts';

/** What we read of a message in a webhook. Meta has signed it, so its form needs no check. */
export interface MetaMessage {
  id?: string;
  /** The customer's number, digits only; left out, or empty, when they hide it. */
  from?: string;
  /** Names them in any case. */
  from_user_id?: string;
  /** In seconds. */
  timestamp?: string;
  type?: string;
  text?: { body?: string };
  image?: { caption?: string };
  video?: { caption?: string };
  audio?: { voice?: boolean };
  document?: { caption?: string; filename?: string };
  sticker?: { animated?: boolean };
  location?: { name?: string; address?: string; latitude?: number; longitude?: number };
  contacts?: { name?: { formatted_name?: string }; phones?: { phone?: string }[] }[];
  interactive?: { button_reply?: MetaChoice; list_reply?: MetaChoice };
  button?: { text?: string; payload?: string };
  reaction?: { message_id?: string; emoji?: string };
  system?: { type?: string; body?: string; user_id?: string; previous_user_id?: string };
  order?: { text?: string; product_items?: MetaItem[] };
  errors?: { title?: string; message?: string; code?: number }[];
}

interface MetaItem {
  /** As the business numbers its goods. */
  product_retailer_id?: string;
  quantity?: number;
  item_price?: number;
  currency?: string;
}

interface MetaChoice {
  id?: string;
  title?: string;
}

interface InboundContent {
  body: string;
  messageType: string;
}

/** What the chat shows of a message. Attachments stay with Meta: their caption or a few words stand for them. */
export function inboundMessageContent(message: MetaMessage): InboundContent {
  const { text, image, video, audio, document, sticker, interactive, button, reaction } = message;
  switch (message.type) {
    case 'text':
      return { messageType: 'text', body: text?.body?.trim() || '[空文本消息]' };
    case 'image':
      return { messageType: 'image', body: image?.caption?.trim() || '[图片]' };
    case 'video':
      return { messageType: 'video', body: video?.caption?.trim() || '[视频]' };
    case 'audio':
      return { messageType: 'audio', body: audio?.voice ? '[语音消息]' : '[音频]' };
    case 'document': {
      const name = `[文档] ${document?.filename || '未命名文件'}`;
      return { messageType: 'file', body: document?.caption?.trim() || name };
    }
    case 'sticker':
      return { messageType: 'image', body: sticker?.animated ? '[动态贴纸]' : '[贴纸]' };
    case 'location':
      return { messageType: 'system', body: `[位置] ${placeOf(message)}` };
    case 'contacts':
      return { messageType: 'system', body: `[联系人] ${cardsOf(message) || '未命名联系人'}` };
    case 'interactive': {
      const choice = interactive?.button_reply ?? interactive?.list_reply;
      return { messageType: 'text', body: `[交互回复] ${choice?.title || choice?.id || '未知选项'}` };
    }
    case 'button':
      return { messageType: 'text', body: `[按钮回复] ${button?.text || button?.payload || '未知按钮'}` };
    case 'reaction': {
      const emoji = reaction?.emoji || '已移除';
      const body = `${reactionOpening}${reaction?.message_id ?? ''}] ${emoji}`;
      return { messageType: 'system', body };
    }
    case 'order':
      return { messageType: 'system', body: `[订单] ${orderOf(message)}` };
    default:
      return { messageType: 'system', body: unknownKind(message) };
  }
}

function placeOf({ location = {} }: MetaMessage): string {
  const { name, address, latitude, longitude } = location;
  return joined(name, address, latitude, longitude);
}

function cardsOf({ contacts = [] }: MetaMessage): string {
  const cards = contacts.map(({ name, phones = [] }) => [
    name?.formatted_name,
    ...phones.map(({ phone }) => phone),
  ]);
  return cards
    .map((card) => card.filter(Boolean).join(' '))
    .filter(Boolean)
    .join('、');
}

function orderOf({ order: { text, product_items: items = [] } = {} }: MetaMessage): string {
  const goods = items.map(
    ({ product_retailer_id: id, quantity, item_price: price, currency }) =>
      id && `${id} × ${quantity} (${price} ${currency})`,
  );
  return joined(`${items.length} 个商品`, ...goods, text);
}

/** A customer's new number comes in Meta's own words. */
function unknownKind({ type, system, errors = [] }: MetaMessage): string {
  if (type !== 'unsupported' && errors.length === 0) {
    return `[${type || '未知'}消息] ${system?.body ?? ''}`.trimEnd();
  }
  const reasons = errors.flatMap(({ title, message, code }) => title || message || code || []);
  return `[Meta 不支持的消息] ${reasons.join('；') || '请在手机端查看'}`;
}
