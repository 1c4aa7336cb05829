import { durations, englishWord, moneyClaims } from './amounts.ts';

/**
 * Where one clause ends and the next begins. Each is judged alone: "we can't confirm yet" excuses no offer that follows
 * in the same sentence.
 */
const boundary = new RegExp(
  [
    '[;；。！？!?\\n]',
    '\\.(?=\\s|$)',
    `[,，]\\s*(?=${englishWord('but|however|we|our|the|delivery|price|payment')}|价格|报价|交期|我们|我方)`,
    `${englishWord('and')}\\s+(?=${englishWord('we|our|the|delivery|price|payment')})`,
    englishWord('but|however'),
    '但是|不过|但',
  ].join('|'),
  'iu',
);

const disclaimer = new RegExp(
  '^(?:(?:we|I)\\s+)?(?:(?:currently|still)\\s+)?' +
    "(?:cannot|can['’]t|do\\s+not|don['’]t|will\\s+not|won['’]t)\\s+(?:yet\\s+)?" +
    '(?:confirm|promise|guarantee|commit)(?![\\p{L}\\p{N}_])|' +
    '^(?:目前|暂时|现在)?(?:我们|我方)?[还尚]?(?:无法|不能|不)(?:确认|承诺|保证)',
  'iu',
);

const request =
  /^(?:(?:could|can|would)\s+you\s+(?:please\s+)?(?:confirm|tell\s+us)|do\s+you\s+need|请(?:问|确认|告知)|您(?:是否)?需要)/iu;

/** A question that names a price or a delivery is an offer all the same. */
const proposal = new RegExp(
  `${englishWord('offer|price|deliver|discount|confirm(?:ed)?\\s+order')}|报价|交期|折扣|已收款`,
  'iu',
);

/** The clauses that assert something, a line each. Disclaimers and plain questions to the customer are left out. */
export function commercialAssertionText(text: string): string {
  return withoutListNumbers(text)
    .split(boundary)
    .filter((clause) => !assertsNothing(clause.trim()))
    .join('\n');
}

function assertsNothing(clause: string): boolean {
  // "We can't confirm the stock, USD 4 is fine" offers something all the same; a comma within a number parts nothing.
  if (disclaimer.test(clause)) return !proposes(clause.replace(/^.*?(?:[,，](?!\d)|$)/s, ''));
  return clause === '' || (request.test(clause) && !proposes(clause));
}

function proposes(clause: string): boolean {
  return proposal.test(clause) || moneyClaims(clause).length > 0 || durations(clause).length > 0;
}

/** "To work out the price, please tell us: 1. the quantity 2. the port" names no amount: only a list counts from one. */
export function withoutListNumbers(text: string): string {
  let counted = 0;
  const plain = text.replace(
    /(?<![\p{L}\p{N}.,])[(（]?(\d{1,2})[.．)）、]\s*(?=[*_]*\p{L})/gu,
    (found, number) => {
      if (Number(number) !== counted + 1) return found;
      counted++;
      return '\n';
    },
  );
  return counted > 1 ? plain : text;
}
