import type {
  explainMessageSchema,
  MessageExplanation,
} from '../../../shared/explanations/message-explanation.ts';
import type {
  demoMessageSchema,
  mediaRetentionSchema,
  mediaUploadSchema,
  messageSchema,
  revocationSchema,
  templateMessageSchema,
} from '../../../shared/messages/message-inputs.ts';
import type { MediaRetentionPolicy, Message } from '../../../shared/types.ts';
import type { Merged } from '../../editing/merge-changes.ts';
import { apiRoot, type InputOf, request, withJson } from '../request.ts';
import { inTurn } from '../send-turns.ts';

type Upload = Omit<InputOf<typeof mediaUploadSchema>, 'fileName' | 'mimeType'> & { file: File };

/** A send is answered when it has settled, so it waits for as long as the connection lasts. */
const send = (path: string, options: Parameters<typeof request>[1]) =>
  inTurn((signal) => request<Message>(path, { ...options, signal }));

export const messageRoutes = {
  sendMessage: (conversationId: string, input: InputOf<typeof messageSchema>) =>
    send(`/v1/conversations/${conversationId}/messages`, withJson('POST', input)),
  sendMedia: (conversationId: string, { file, caption = '', aiDraftRunId, ...target }: Upload) => {
    const mimeType = file.type || 'application/octet-stream';
    const source = aiDraftRunId ? { aiDraftRunId } : {};
    const query = { ...target, ...source, fileName: file.name, mimeType, caption };
    return send(`/v1/conversations/${conversationId}/media?${new URLSearchParams(query)}`, {
      method: 'POST',
      headers: { 'content-type': mimeType },
      body: file,
    });
  },
  sendTemplateMessage: (conversationId: string, input: InputOf<typeof templateMessageSchema>) =>
    send(`/v1/conversations/${conversationId}/template-messages`, withJson('POST', input)),
  revokeMessage: (id: string, accountId: string) =>
    request<Message>(`/v1/messages/${id}/revoke`, withJson<typeof revocationSchema>('POST', { accountId })),
  /** Asks the owner's model, or gives what it said before. */
  explainMessage: (id: string, input: InputOf<typeof explainMessageSchema>) =>
    request<MessageExplanation>(`/v1/messages/${id}/explain`, withJson('POST', input)),

  /** An address for pictures, players and downloads; it asks for nothing itself. */
  mediaUrl: (id: string) => `${apiRoot}/v1/messages/${id}/media`,
  recoverMessageMedia: (id: string) =>
    request<{ requested: true }>(`/v1/messages/${id}/media/retry`, { method: 'POST' }),
  mediaRetention: () => request<MediaRetentionPolicy>('/v1/media-retention'),
  updateMediaRetention: (input: Merged<InputOf<typeof mediaRetentionSchema>>) =>
    request<MediaRetentionPolicy>('/v1/media-retention', withJson('PUT', input)),

  /** Lets the user of a demo account play a customer. */
  simulateInbound: (input: InputOf<typeof demoMessageSchema>) =>
    request<Message>('/v1/demo/inbound', withJson('POST', input)),
};
