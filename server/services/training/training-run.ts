/*
 * Builds a training profile from an owner's stored chats in two steps. readMaterial goes through
 * the conversations once, collecting texts, exchanges, languages and times while hashing the
 * input. trainedProfile then derives the style by rules, picks the best examples and lets a model
 * refine the result. Whatever the refinement doesn't supply falls back to the rules. Neither step
 * saves anything; the caller gets the finished record.
 */
import { createHash } from 'node:crypto';
import { cutText } from '../../../shared/text.ts';
import { detectLanguage } from '../../../shared/translation/detect-language.ts';
import type { NewTrainingProfile } from '../../db/training/training-profiles.ts';
import { isTrainable, type TrainingExchange } from './exchange-rules.ts';
import { AI_PROMPT_VERSION, type RefineNeeds, refineStyle } from './style-refinement.ts';
import { analyzeStyle, buildRuleSummary, DEFAULT_GUARDRAILS } from './style-rules.ts';
import {
  type DataSetCounts,
  type DataSetNeeds,
  readDataSet,
  type TrainingScope,
} from './training-data-set.ts';
import { shortHash } from './training-push.ts';

/**
 * Together with the length limit below, this bounds both the stored examples and what is handed to
 * the refinement: 40 pairs of two texts at about 600 characters, some 48,000 in all.
 */
const MAX_STYLE_EXAMPLES = 40;
const MAX_EXAMPLE_CHARS = 600;

export interface TrainingRun extends TrainingScope {
  name: string;
  useAi: boolean;
  providerId?: string | undefined;
}

export interface TrainingRunNeeds extends DataSetNeeds, RefineNeeds {
  now: () => number;
}

/** All that a profile is made of. */
interface TrainingMaterial extends DataSetCounts {
  accountId: string | null;
  accountName: string | null;
  inbound: string[];
  outbound: string[];
  exchanges: TrainingExchange[];
  languages: string[];
  sourceFrom: string | null;
  sourceTo: string | null;
  /** The model service that may reword the result. */
  providerId: string | null;
  inputFingerprint: string;
}

export async function readMaterial(
  needs: DataSetNeeds,
  owner: string,
  input: TrainingRun,
): Promise<TrainingMaterial> {
  const { accountId = null, conversationIds = null, useAi } = input;
  // With AI switched off a given provider id is ignored, so it can't change the fingerprint
  // either.
  const providerId = (useAi && input.providerId) || null;
  const scope = {
    accountId,
    conversationIds,
    from: input.from?.trim() || null,
    to: input.to?.trim() || null,
  };
  // The options are part of the hash, so another prompt version, provider or scope gives a new
  // fingerprint for the same chats. The order of the keys counts, because the JSON text itself is
  // hashed.
  const options = JSON.stringify({ promptVersion: AI_PROMPT_VERSION, useAi, providerId, scope });
  // The chats follow as the last member of the same object, hashed while they are read.
  const hash = createHash('sha256').update(`${options.slice(0, -1)},"data":[`);
  const accounts = new Map<string, string>();
  const languages = new Set<string>();
  const times: string[] = [];
  const [inbound, outbound, exchanges]: [string[], string[], TrainingExchange[]] = [[], [], []];
  const counts = await readDataSet(needs, owner, input, (record, found) => {
    const { conversationId, messages } = record;
    // Only time, direction and text of a message enter the hash. A changed source language or
    // account name leaves the fingerprint as it was.
    const data = messages.map(({ occurredAt, direction, body }) => [occurredAt, direction, body]);
    // Each conversation adds two times further down, so an empty list marks the first one, which
    // takes no comma. This line must therefore stay before the push. Two chats give
    // ["a",[…]],["b",[…]], and the closing signs added at the end complete the JSON.
    hash.update(`${times.length > 0 ? ',' : ''}${JSON.stringify([conversationId, data])}`);
    accounts.set(record.accountId, record.accountName);
    times.push(record.firstMessageAt, record.lastMessageAt);
    exchanges.push(...found);
    // Untrainable messages are left out of texts and languages, although the hash above covers
    // them.
    for (const { direction, body, sourceLanguage } of messages.filter(isTrainable)) {
      (direction === 'inbound' ? inbound : outbound).push(body);
      // A language stored with the message wins; detection runs only where there is none.
      languages.add(sourceLanguage || detectLanguage(body));
    }
  });
  languages.delete('unknown');
  // Conversations need not arrive in time order, so the first and last times are known only after
  // sorting. The sort compares text, which fits ISO times of one format.
  times.sort();
  const [onlyAccount] = accounts.size === 1 ? accounts.keys() : [];
  // The requested account comes first, then the only one found; chats from several accounts give
  // null. A requested account without chats keeps its id but has no name.
  const learntFrom = accountId ?? onlyAccount ?? null;
  return {
    ...counts,
    inbound,
    outbound,
    exchanges,
    providerId,
    languages: [...languages],
    accountId: learntFrom,
    accountName: (learntFrom && accounts.get(learntFrom)) || null,
    sourceFrom: times[0] ?? null,
    sourceTo: times.at(-1) ?? null,
    inputFingerprint: hash.update(']}').digest('hex'),
  };
}

export async function trainedProfile(
  needs: TrainingRunNeeds,
  owner: string,
  name: string,
  material: TrainingMaterial,
): Promise<NewTrainingProfile> {
  const { accountId, accountName, conversationCount, exchangeCount, inbound, outbound } = material;
  const style = analyzeStyle(outbound, inbound);
  const examples = bestExamples(material.exchanges);
  // Counts the trainable texts of both sides, not every message that was read.
  const messageCount = inbound.length + outbound.length;
  const stats = { conversations: conversationCount, messages: messageCount, exchanges: exchangeCount };
  const payload = { accountId, accountName, style, examples, stats };
  // The rule-based style is computed beforehand and serves as both input and fallback. Warnings
  // end up in the profile's error field, which can thus be filled while the status is 'ready'.
  const { refined, warnings } = await refineStyle(needs, owner, material.providerId, payload);
  const trainedAt = new Date(needs.now()).toISOString();
  // An empty list from the model must not replace the rule-based one, and ?? would let it through.
  // Hence the length checks below.
  const phrases = refined?.signaturePhrases ?? [];
  const guardrails = refined?.guardrails ?? [];
  // 'ready' takes at least one example and one text of ours. The id includes the training time, so
  // a later run under the same name gets another id. Languages from the style come first, repeats
  // are dropped and six remain.
  return {
    id: `trn_${shortHash(`${owner}:${name}:${trainedAt}`)}`,
    ownerUserId: owner,
    accountId,
    name,
    status: examples.length > 0 && outbound.length > 0 ? 'ready' : 'empty',
    engine: refined?.engine ?? 'rules',
    model: refined?.model ?? null,
    sampleCount: examples.length,
    exchangeCount,
    conversationCount,
    messageCount,
    languages: [...new Set([...style.languages, ...material.languages])].slice(0, 6),
    tone: refined?.tone ?? style.tone,
    summary: refined?.summary ?? buildRuleSummary(material, style, examples.length),
    guidelines: refined?.guidelines ?? style.guidelines,
    signaturePhrases: phrases.length > 0 ? phrases : style.signaturePhrases,
    guardrails: guardrails.length > 0 ? guardrails : DEFAULT_GUARDRAILS,
    examples,
    sourceFrom: material.sourceFrom,
    sourceTo: material.sourceTo,
    error: warnings.join('；') || null,
    trainedAt,
    inputFingerprint: material.inputFingerprint,
  };
}

/** The best first, and of equally good ones the older. */
function bestExamples(exchanges: readonly TrainingExchange[]) {
  // Sorting makes a copy, so the material keeps its order. Of scores 54 at 11:00, -20 and 54 at
  // 10:01, the 10:01 exchange comes first and -20 last. The score serves the ranking only and
  // isn't kept in the examples.
  return exchanges
    .toSorted(
      (left, right) => right.score - left.score || Date.parse(left.occurredAt) - Date.parse(right.occurredAt),
    )
    .slice(0, MAX_STYLE_EXAMPLES)
    .map(({ conversationId, occurredAt, inbound, reply }) => ({
      conversationId,
      occurredAt,
      inbound: cutText(inbound, MAX_EXAMPLE_CHARS),
      reply: cutText(reply, MAX_EXAMPLE_CHARS),
    }));
}
