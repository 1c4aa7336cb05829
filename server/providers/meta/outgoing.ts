import { FormData, type Response } from 'undici';
import { isHiddenAddress } from '../../../shared/contacts/chat-address.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import { detectLanguage } from '../../../shared/translation/detect-language.ts';
import type { Message } from '../../../shared/types.ts';
import { chatTime } from '../../db/chat-time.ts';
import type {
  MediaCommand,
  MessageContent,
  SendCommand,
  TemplateCommand,
  TextCommand,
} from '../channel-provider.ts';
import { notConnected, sendOnce, targetConversation } from '../send-once.ts';
import { isOpen, type MetaChannel } from './channel.ts';
import { connect } from './connect.ts';
import { askGraph, type GraphCaller, type GraphRequest } from './graph-api.ts';

/** For so long after a customer's message Meta takes more than approved templates. */
export const META_SERVICE_WINDOW_MS = 24 * 3_600_000;

interface Caller extends GraphCaller {
  /** The account's connection when the send began. */
  epoch: number | undefined;
}

/** How one kind of message is stored and sent. */
interface Outgoing {
  content: MessageContent;
  needsWindow: boolean;
  limitMs: number;
  /** Begins the text of a refusal. */
  subject: string;
  /** Gives the fields that tell this kind to Meta; what they name is uploaded first. */
  fields: (caller: Caller) => Promise<object>;
}

export function sendMessage(channel: MetaChannel, command: TextCommand): Promise<Message> {
  const { body } = command;
  return send(channel, command, {
    content: { body, sourceLanguage: detectLanguage(body) },
    needsWindow: true,
    limitMs: 20_000,
    subject: 'Meta Graph API send',
    fields: async () => ({ type: 'text', text: { preview_url: false, body } }),
  });
}

export function sendTemplateMessage(channel: MetaChannel, command: TemplateCommand): Promise<Message> {
  const { templateName, languageCode, bodyParameters } = command;
  const parameters = bodyParameters.map((text) => ({ type: 'text', text }));
  const values = parameters.length > 0 ? ` · 参数：${bodyParameters.join(' | ')}` : '';
  const body = `[Meta 模板] ${templateName} (${languageCode})${values}`;
  const template = {
    name: templateName,
    language: { code: languageCode },
    ...(parameters.length > 0 && { components: [{ type: 'body', parameters }] }),
  };
  return send(channel, command, {
    content: { body, sourceLanguage: detectLanguage(body) },
    needsWindow: false,
    limitMs: 20_000,
    subject: 'Meta Graph API send',
    fields: async () => ({ type: 'template', template }),
  });
}

export function sendMedia(channel: MetaChannel, command: MediaCommand): Promise<Message> {
  const { kind, fileName, mimeType, buffer } = command;
  const caption = command.caption.trim();
  const type = kind === 'file' ? 'document' : kind;
  return send(channel, command, {
    content: {
      body: caption || fileName,
      messageType: kind,
      sourceLanguage: caption ? detectLanguage(caption) : null,
      media: { fileName, mimeType, sizeBytes: buffer.length },
    },
    needsWindow: true,
    limitMs: 30_000,
    subject: 'Meta Graph API media send',
    fields: async (caller) => {
      const id = await upload(channel, caller, type, command);
      const file = { id, ...(caption && { caption }), ...(type === 'document' && { filename: fileName }) };
      return { type, [type]: file };
    },
  });
}

async function send(channel: MetaChannel, command: SendCommand, outgoing: Outgoing): Promise<Message> {
  const { caller, conversation } = await openChat(channel, command);
  const recipient = recipientOf(conversation.providerConversationId);
  return sendOnce({
    services: channel.needs,
    running: channel.pendingSends,
    command,
    check: async () => {
      if (outgoing.needsWindow) await requireServiceWindow(channel, conversation.id);
      if (!recipient) {
        throw new DomainError('INVALID_META_RECIPIENT', 422, 'Meta recipient must be a valid WhatsApp ID');
      }
      return outgoing.content;
    },
    prepare: async () => {
      const fields = await outgoing.fields(caller);
      return () => post(channel, caller, { ...recipient, ...fields }, outgoing);
    },
  });
}

/** Meta takes a hidden address as `to` without a word, and delivers nothing. */
function recipientOf(address: string): { to: string } | { recipient: string } | undefined {
  if (isHiddenAddress(address)) return { recipient: address };
  return /^[1-9]\d{7,14}$/.test(address) ? { to: address } : undefined;
}

async function openChat({ needs: { repository }, connectionEpochs }: MetaChannel, command: SendCommand) {
  const { accountId } = command;
  const epoch = connectionEpochs.get(accountId);
  const account = await repository.accountOfAnyOwner(accountId);
  const credential = await repository.getMetaCredentialSecret(accountId);
  if (account?.provider !== 'meta' || !credential || !isOpen(account, credential)) {
    throw notConnected();
  }
  return {
    caller: { account, credential, epoch },
    conversation: await targetConversation(repository, command),
  };
}

export async function requireServiceWindow(
  { needs, clock }: MetaChannel,
  conversationId: string,
): Promise<void> {
  const lastInboundAt = await needs.repository.getLastInboundAt(conversationId);
  if (lastInboundAt && chatTime(clock.now()) - Date.parse(lastInboundAt) <= META_SERVICE_WINDOW_MS) return;
  const message = 'Outside the Meta 24-hour customer service window; an approved template is required';
  throw new DomainError('TEMPLATE_REQUIRED', 409, message);
}

/** Once the token is refused, the account is checked as at the start: it then shows that it can't send. */
async function ask(channel: MetaChannel, caller: Caller, request: GraphRequest): Promise<Response> {
  const { account, epoch } = caller;
  const response = await askGraph(channel, caller, request);
  const { status, headers } = response;
  const isRefused = status === 401 || headers.get('www-authenticate')?.includes('"invalid_token"');
  // Not if that is under way, or somebody has logged the account out since.
  if (isRefused && account.status === 'connected' && channel.connectionEpochs.get(account.id) === epoch) {
    connect(channel, account.id).catch(() => {});
  }
  return response;
}

async function post(
  channel: MetaChannel,
  caller: Caller,
  fields: object,
  { limitMs, subject }: Outgoing,
): Promise<string> {
  const response = await ask(channel, caller, {
    resource: `${caller.credential.phoneNumberId}/messages`,
    limitMs,
    json: { messaging_product: 'whatsapp', recipient_type: 'individual', ...fields },
  });
  if (!response.ok) {
    const message = `${subject} failed (HTTP ${response.status})`;
    throw isCertain(response.status)
      ? new DomainError('META_SEND_REJECTED', 422, message)
      : new DomainError('META_SEND_UNCERTAIN', 502, message);
  }
  const { messages } = (await response.json()) as { messages?: { id?: string }[] };
  const id = messages?.[0]?.id;
  if (id) return id;
  throw new DomainError('META_SEND_UNCERTAIN', 502, 'Meta Graph API did not return a message ID');
}

async function upload(
  channel: MetaChannel,
  caller: Caller,
  type: string,
  { fileName, mimeType, buffer }: MediaCommand,
): Promise<string> {
  const form = new FormData();
  form.set('messaging_product', 'whatsapp');
  form.set('type', type);
  form.set('file', new Blob([buffer], { type: mimeType }), fileName);
  const response = await ask(channel, caller, {
    resource: `${caller.credential.phoneNumberId}/media`,
    limitMs: 60_000,
    form,
  });
  if (!response.ok) {
    const message = `Meta media upload failed (HTTP ${response.status})`;
    throw isCertain(response.status)
      ? new DomainError('META_MEDIA_REJECTED', 422, message)
      : new DomainError('META_GRAPH_UNAVAILABLE', 502, message);
  }
  const { id } = (await response.json()) as { id?: string };
  if (id) return id;
  throw new DomainError('META_MEDIA_REJECTED', 422, 'Meta media upload did not return a media ID');
}

/** Whether the status says for sure that Meta did nothing. After a time-out of its own, it may have. */
function isCertain(status: number): boolean {
  return status >= 400 && status < 500 && status !== 408;
}
