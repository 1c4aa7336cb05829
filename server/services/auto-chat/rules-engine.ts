import type { TrainingProfile } from '../../db/training/training-profiles.ts';
import { coverage, expandTokens, isDomainTerm, isStopTerm, tokenize } from '../training/text-match.ts';
import {
  hasChinese,
  isChineseEntry,
  type TrainingLibraryHit,
  type TrainingLibraryResolution,
} from '../training/training-library-resolution.ts';
import { applyGuardrails } from './guardrails.ts';
import { type GeneratedReply, libraryEvidence, type ReplyTask } from './reply-task.ts';

/** Old wording is never surer than this. */
const MAX_RULE_CONFIDENCE = 0.9;
const MIN_RULE_MATCHED_TOKENS = 2;
const FAST_PATH_SIMILARITY = 0.9;

const twoDecimals = (value: number) => Math.round(value * 100) / 100;

/** Says again what we have answered to such a question. No model is asked, and nothing translated. */
export function generateWithRules(task: ReplyTask): GeneratedReply {
  const { candidate, library, profile } = task;
  const basis = { engine: 'rules', model: null, evidence: libraryEvidence(task) } as const;
  const [hit] = library?.hits ?? [];
  const example = bestProfileExample(candidate.retrievalBody ?? candidate.inboundBody, profile);
  const isFromLibrary = hit !== undefined && hit.similarity >= (example?.similarity ?? 0);
  const found = isFromLibrary
    ? { similarity: hit.similarity, matched: hit.matched, reply: hit.entry.answer }
    : example;
  if (!found?.reply) {
    const reason = '训练库与训练话术库里都没有相近问法，请人工回复；把这条问答补进训练库后下次就能自动回';
    return { ...basis, reply: '', confidence: 0.1, reason, blocked: true };
  }
  const { similarity, matched, reply } = found;
  const isMismatch = isFromLibrary && isChineseEntry(hit.entry) !== hasChinese(candidate.inboundBody);
  const sure = Math.min(twoDecimals(0.25 + 0.65 * similarity), MAX_RULE_CONFIDENCE);
  const confidence = isMismatch ? twoDecimals(sure * 0.6) : sure;
  const { blocked, reason } = applyGuardrails(reply, task);
  if (blocked) return { ...basis, reply, confidence, reason, blocked };
  const source = isFromLibrary ? '训练库' : '训练档案话术库';
  const note =
    isMismatch && isChineseEntry(hit.entry)
      ? '；命中条目为中文，规则通道不翻译 —— 发送前请按客户语言改写'
      : '';
  const match = `与${source}匹配（相似度 ${twoDecimals(similarity).toFixed(2)}，${matched} 个共同特征）${note}`;
  return { ...basis, reply, confidence, reason: match, blocked };
}

/** The answer in the profile to the most similar question. */
export function bestProfileExample(
  text: string,
  profile: Pick<TrainingProfile, 'examples'> | null,
): { similarity: number; matched: number; reply: string } | undefined {
  const tokens = tokenize(text);
  const { expanded } = expandTokens(tokens, text);
  const query = new Set([...tokens, ...expanded]);
  let best: ReturnType<typeof bestProfileExample>;
  for (const { inbound, reply } of tokens.length > 0 ? (profile?.examples ?? []) : []) {
    const asked = tokenize(inbound);
    const matched = asked.filter((token) => query.has(token)).length;
    if (matched < MIN_RULE_MATCHED_TOKENS) continue;
    const similarity = coverage(matched, query.size, asked.length);
    if (!best || similarity > best.similarity) best = { similarity, matched, reply };
  }
  return best;
}

/** A question that the library knows needs no model, which would take twenty seconds to say the same. */
export function fastPathReply(task: ReplyTask): GeneratedReply | undefined {
  const { library, settings } = task;
  const [hit] = library?.hits ?? [];
  // An engine that the user has chosen is never passed over.
  if (settings.engine !== 'auto' || !library || !hit || !fastPathEligible(library, hit)) return undefined;
  const reply = generateWithRules(task);
  if (!reply.reply || reply.blocked) return undefined;
  return { ...reply, reason: `${reply.reason}（训练库命中，跳过 CLI 省时）` };
}

export function fastPathEligible(
  { query }: Pick<TrainingLibraryResolution, 'query'>,
  hit: TrainingLibraryHit,
): boolean {
  if (hasChinese(query) !== isChineseEntry(hit.entry)) return false;
  if (hit.similarity >= FAST_PATH_SIMILARITY) return true;
  // "moq?" is little like any whole question.
  const asksOneThing = tokenize(query).filter((token) => !isStopTerm(token)).length <= 1;
  return asksOneThing && hit.entry.question.trim().length <= 80 && hit.matchedTerms.some(isDomainTerm);
}
