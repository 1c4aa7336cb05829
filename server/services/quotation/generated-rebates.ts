import type { TradeDocument } from '../../../shared/documents/document-types.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import { customerRebateTerms } from '../../../shared/pricing/customer-rebate.ts';
import { type LandedQuoteRequest, landedQuoteRequestSchema } from '../../../shared/pricing/quote-request.ts';
import type { DocumentDetails } from '../../db/documents/document-rows.ts';
import { storedDecisions } from '../documents/pricing-decisions.ts';

// Rebates that a quotation promises stand among its shipping terms, in a block for each line. A later quotation must not
// promise them again by accident; and what the owner wrote by hand is never guessed at.

/** The block of a line; nothing where no rebate is promised. */
export function rebateBlock(
  { model, unit }: { model: string; unit: string },
  concession: LandedQuoteRequest['concession'],
): string {
  const clause = customerRebateTerms(concession, unit);
  return clause && `${model} — ${clause}`;
}

/** The blocks in a document, if they can be taken out of its terms and leave none behind. */
export function generatedRebates(
  { payload }: Pick<TradeDocument, 'payload'>,
  details: DocumentDetails,
): string[] {
  const { shippingTerms, lines } = payload;
  const blocks = recordedBlocks(details) ?? rebuiltBlocks(payload, details);
  const terms = shippingTerms.split('\n');
  if (!blocks.every((block) => terms.some((_, index) => standsAt(terms, index, block.split('\n'))))) {
    throw reviewRequired('原返点条款已被人工改写，无法安全自动替换。请先核对原单据条款；历史原单保持不变');
  }
  const rest = removeGeneratedRebates(shippingTerms, blocks).split('\n');
  const isPromise = (line: string) => lines.some(({ model }) => line.startsWith(`${model} — Rebate: `));
  if (blocks.length > 0 && rest.some(isPromise)) {
    throw reviewRequired('原单存在多套返点文字，需人工核对并整理新报价条款，不能自动复制；历史原单保持不变');
  }
  return blocks;
}

export function removeGeneratedRebates(text: string, blocks: readonly string[]): string {
  const lines = text.split('\n');
  for (const block of blocks) {
    const wanted = block.split('\n');
    for (let start = lines.length - wanted.length; start >= 0; start--) {
      if (standsAt(lines, start, wanted)) lines.splice(start, wanted.length);
    }
  }
  return lines.join('\n').trim();
}

function standsAt(lines: readonly string[], start: number, wanted: readonly string[]): boolean {
  return wanted.every((line, index) => lines[start + index] === line);
}

function recordedBlocks({ generatedRebateTerms: blocks }: DocumentDetails): string[] | undefined {
  return Array.isArray(blocks) && blocks.every((block) => typeof block === 'string') ? blocks : undefined;
}

/** Older documents don't record them, but what they were made of. */
function rebuiltBlocks({ lines }: TradeDocument['payload'], details: DocumentDetails): string[] {
  const decisions = storedDecisions(details);
  return lines.flatMap((line, index) => {
    const { inputCalculation, calculation } = decisions[index] ?? {};
    const { data } = landedQuoteRequestSchema.safeParse(inputCalculation ?? calculation);
    return rebateBlock(line, data?.concession) || [];
  });
}

function reviewRequired(message: string): DomainError {
  return new DomainError('REBATE_REVIEW_REQUIRED', 422, message);
}
