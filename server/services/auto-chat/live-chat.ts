import type { ComposeInput } from '../../../shared/auto-chat/auto-chat-schemas.ts';
import type { AutoChatSettings } from '../../db/auto-chat/auto-chat-settings.ts';
import { sanitizeCliEffort, sanitizeCliModel } from '../agent-cli/allowed-values.ts';
import { normalizePhone } from '../crm/crm-client.ts';
import { type GenerateNeeds, loadLibrary, loadRedLines } from './generate-reply.ts';
import type { AutoChatCandidate, LiveMessage, ReplyTask } from './reply-task.ts';

const MAX_INLINE_CONTEXT_MESSAGES = 20;
const MAX_INLINE_MESSAGE_CHARS = 2000;

/** The chat as the companion reads it from a page, cut to what an engine may get. */
export function inlineMessages({ messages }: ComposeInput, now: number): LiveMessage[] {
  return messages
    .map(({ direction, body, occurredAt, zh }): LiveMessage => {
      const translation = direction === 'inbound' ? zh.trim().slice(0, MAX_INLINE_MESSAGE_CHARS) : '';
      return {
        direction,
        body: body.trimEnd().slice(0, MAX_INLINE_MESSAGE_CHARS),
        occurredAt: occurredAt || new Date(now).toISOString(),
        ...(translation && { zh: translation }),
      };
    })
    .filter(({ body }) => body.trim())
    .slice(-MAX_INLINE_CONTEXT_MESSAGES);
}

/** The stored settings with what this request wants otherwise. Nothing here is ever sent by itself. */
export function liveSettings(stored: AutoChatSettings, input: ComposeInput): AutoChatSettings {
  const { engine, model, effort, language, tone } = input;
  return {
    ...stored,
    enabled: true,
    mode: 'draft',
    ...(engine && { engine }),
    ...(model !== undefined && { cliModel: sanitizeCliModel(model) }),
    ...(effort !== undefined && { cliEffort: sanitizeCliEffort(effort) }),
    ...(language && { language }),
    ...(tone !== undefined && { tone }),
  };
}

/** What the engines need for a chat that may not be stored here at all. */
export async function liveTask(
  needs: GenerateNeeds,
  input: ComposeInput,
  given: Pick<ReplyTask, 'owner' | 'settings' | 'profile'>,
  {
    messages,
    latest,
    purpose,
    now,
  }: { messages: LiveMessage[]; latest: LiveMessage; purpose: string; now: number },
): Promise<ReplyTask> {
  const inbound = messages.filter(({ direction }) => direction === 'inbound');
  const lastThree = (texts: string[]) => texts.filter(Boolean).slice(-3).join('\n');
  const original = lastThree(inbound.map(({ body }) => body.trim()));
  const translated = lastThree([...new Set(inbound.map(({ zh = '' }) => zh))]);
  const candidate: AutoChatCandidate = {
    // Nobody looks these ids up: the transcript holds all that there is.
    conversationId: `${purpose}:${given.owner}`,
    inboundMessageId: `${purpose}:${new Date(now).toISOString()}`,
    accountId: input.accountId ?? '',
    accountName: '',
    contactName: input.contact.name,
    contactPhone: normalizePhone(input.contact.phone),
    inboundBody: latest.body,
    inboundAt: latest.occurredAt,
    retrievalBody: original,
    transcript: messages,
  };
  const library = await loadLibrary(needs, given.owner, candidate);
  const redLines = await loadRedLines(needs, given.owner, candidate);
  const task = { ...given, candidate, library, redLines };
  if (decides(library) || !translated || translated === original) return task;
  // The library may know the subject in Chinese only.
  const inChinese = { ...candidate, retrievalBody: translated };
  const second = await loadLibrary(needs, given.owner, inChinese);
  return decides(second) ? { ...task, candidate: inChinese, library: second } : task;
}

/** Knows an answer, or forbids any: a subject that is forbidden in one language stays so in the other. */
const decides = (library: ReplyTask['library']) =>
  library !== undefined && library.hits.length + library.forbidden.length > 0;
