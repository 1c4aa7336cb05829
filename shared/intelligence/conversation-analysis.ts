import type { StageInference } from '../conversations/sales-stage.ts';
import type { Conversation } from '../types.ts';

/** What the assistant makes of a chat, and what the user says to that. Times are ISO 8601 UTC text. */

/** All that is known of a chat beside its messages. */
export interface ConversationIntelligence {
  /** None for a chat that was only imported. */
  analysis: ConversationAnalysis | null;
  /** The messages behind each key point. */
  keyPointEvidence: { text: string; evidenceMessageIds: string[] }[];
  workflow: StageInference & Pick<Conversation, 'nextAction' | 'dueAt' | 'nextActionStatus'>;
  followups: ConversationFollowUp[];
  feedback: ConversationTraitFeedback[];
}

export interface AnalysisResult {
  analysis: ConversationAnalysis;
  followups: ConversationFollowUp[];
}

export type Level = 'high' | 'medium' | 'low';

/** The newest analysis of one chat. */
export interface ConversationAnalysis {
  id: string;
  conversationId: string;
  status: 'ready' | 'failed';
  summary: string;
  keyPoints: string[];
  traits: CustomerTrait[];
  buyingIntent: Level;
  riskLevel: Level;
  nextAction: string;
  sourceMessageCount: number;
  engine: 'rules' | 'ai';
  model: string | null;
  promptVersion: string;
  generatedAt: string;
  updatedAt: string;
  /** A warning: the analysis itself may be good. */
  error: string | null;
}

export interface CustomerTrait {
  key: string;
  label: string;
  value: string;
  /** From 0 to 1. */
  confidence: number;
  evidenceMessageIds: string[];
}

/** A step that an analysis suggests. Once the user has completed or dismissed it, no analysis changes it. */
export interface ConversationFollowUp {
  id: string;
  conversationId: string;
  /** The analysis that suggested it last. */
  analysisId: string;
  /** The key of the intent or trait behind it, a colon and a hash: the same suggestion keeps its key. */
  sourceKey: string;
  title: string;
  reason: string;
  priority: 'high' | 'medium' | 'normal';
  dueAt: string;
  status: FollowUpStatus;
  evidenceMessageIds: string[];
  completedAt: string | null;
  createdAt: string;
  updatedAt: string;
}

/** Under this key stands what is suggested for a chat that tells nothing yet: to ask what the customer needs. */
export const openQuestionKey = 'qualification';

export type FollowUpStatus = 'pending' | 'completed' | 'dismissed';

/** The user's verdict on one trait, which the next analysis follows. */
export interface ConversationTraitFeedback {
  id: string;
  conversationId: string;
  traitKey: string;
  traitLabel: string;
  verdict: 'confirmed' | 'rejected';
  /** The right value of a confirmed trait. */
  correctionText: string | null;
  actorUserId: string;
  createdAt: string;
  updatedAt: string;
}
