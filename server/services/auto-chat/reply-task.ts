import type { AutoChatSettings } from '../../db/auto-chat/auto-chat-settings.ts';
import type { TrainingProfile } from '../../db/training/training-profiles.ts';
import type { RedLines } from '../ai-models/red-lines.ts';
import type { TrainingCitation, TrainingLibraryResolution } from '../training/training-library-resolution.ts';

/** One message of a customer that is to be answered. */
export interface AutoChatCandidate {
  conversationId: string;
  accountId: string;
  accountName: string;
  contactName: string;
  /** The name that the customer may be addressed by; nothing while none but the owner's own is known. */
  profileName?: string;
  contactPhone: string;
  inboundMessageId: string;
  inboundBody: string;
  inboundAt: string;
  /** Searches the training library in place of the message. */
  retrievalBody?: string;
  /** What stands on the salesperson's screen, in place of the stored chat. */
  transcript?: LiveMessage[];
}

export interface LiveMessage {
  direction: 'inbound' | 'outbound';
  body: string;
  occurredAt: string;
  zh?: string;
}

/** All that a reply is written from. */
export interface ReplyTask {
  owner: string;
  candidate: AutoChatCandidate;
  settings: AutoChatSettings;
  profile: TrainingProfile | null;
  /** Nothing when the library could not be read: the profile alone has to do. */
  library: TrainingLibraryResolution | undefined;
  redLines: RedLines;
}

export type ReplyEngine = 'rules' | 'ai' | 'cli';

export interface GeneratedReply {
  reply: string;
  /** The same in Chinese, for the salesperson. */
  replyZh?: string;
  confidence: number;
  reason: string;
  engine: ReplyEngine;
  model: string | null;
  /** Never sent before a person has read it. */
  blocked: boolean;
  language?: string;
  evidence?: ReplyEvidence | undefined;
}

/** What a reply rests on, for the person who reads it. */
export interface ReplyEvidence {
  profile: { id: string; name: string; examples: number } | null;
  library: {
    qa: number;
    snippets: number;
    policies: number;
    forbidden: number;
    citations: TrainingCitation[];
  } | null;
  crm: {
    matchedBy: 'none' | 'phone' | 'name';
    customer: string;
    followUps: number;
    quotes: number;
    knowledge: { title: string; module: string; score: number }[];
    errors: string[];
  } | null;
  sources: string[];
}

/** Without the team's CRM: rules never ask it. */
export function libraryEvidence({ profile, library }: ReplyTask): ReplyEvidence | undefined {
  if (!profile && !library) return undefined;
  return {
    profile: profile && { id: profile.id, name: profile.name, examples: profile.examples.length },
    library: library
      ? {
          qa: library.hits.length,
          snippets: library.snippets.length,
          policies: library.policies.length,
          forbidden: library.forbidden.length,
          citations: library.citations,
        }
      : null,
    crm: null,
    sources: [...(profile ? ['profile'] : []), ...(library ? ['library'] : [])],
  };
}

/** At most twenty entries get the credit for a reply. */
export function libraryEntryIds(library: TrainingLibraryResolution | undefined): string[] {
  return [...new Set(library?.citations.map(({ refId }) => refId))].slice(0, 20);
}

/** The first word that hands the chat to a person. */
export function escalationKeyword(text: string, { escalateKeywords }: AutoChatSettings): string | undefined {
  const searched = text.toLowerCase();
  return escalateKeywords.find((keyword) => searched.includes(keyword.toLowerCase()));
}

export const escalationReason = (keyword: string) => `命中升级关键词「${keyword}」，已交给人工处理`;

/** Why a library forbids any automatic answer here. */
export function forbiddenScene(library: TrainingLibraryResolution | undefined): string | undefined {
  const [scene] = library?.forbidden ?? [];
  return scene && `训练库禁用场景「${scene.entry.question}」命中，已转人工处理`;
}
