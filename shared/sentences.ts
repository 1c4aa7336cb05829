/** What ends a sentence, with all that follows it. Thai has no full stop, but polite words in its place. */
const stop =
  /(?:[。！？؟\n]|[!?](?![\p{L}\p{N}=&/])|\.(?=["'”’»)\]）」』*]*(?:\s|$)))[.!?。！？؟"'”’»)\]）」』*]*\s*|(?<=ครับ|ค่ะ|คะ)\s+(?!คุณ)/gu;

/** "Mr. Smith", "z. B.", "i.e. the blue one" */
const neverLast =
  /(?:^|[^\p{L}\p{N}])(?:\p{L}|Mrs?|Ms|Dr|Prof|Sra?|Srta|Hrn?|Fr|Mme|Mlle|Sig|Sig\.ra|Dott|Ing|Eng|evtl|ggf|bzw)$/iu;
/** "approx. 5", "1000 pcs. TB-500", but "1000 pcs. How many" */
const beforeNumber =
  /(?:^|[^\p{L}])(?:approx|aprox|appr|ca|env|circa|yakl|ок|прибл|No|Nr|Núm|Art|Ref|Tel|min|max|mín|máx|incl|inkl|excl|zzgl|pcs?|pzs?|pz|uds?|un|Stk|шт|руб|тыс|Co|Ltd|Inc|etc|usw|vs)$/iu;

/** The sentences of a text. Together they are the text, blanks and all. */
export function sentencesOf(text: string): string[] {
  const sentences: string[] = [];
  let start = 0;
  for (const { 0: end, index } of text.matchAll(stop)) {
    const next = index + end.length;
    const isInside =
      end.startsWith('.') &&
      !end.includes('\n') &&
      goesOn(text.slice(start, index), text.slice(next, next + 2));
    if (isInside) continue;
    sentences.push(text.slice(start, next));
    start = next;
  }
  return start < text.length ? [...sentences, text.slice(start)] : sentences;
}

function goesOn(sentence: string, next: string): boolean {
  const last = sentence.slice(-12);
  const isNumber = /^(?:[\p{N}\p{Sc}]|\p{Lu}[\p{Lu}\p{N}-])/u.test(next);
  // "1. Size"
  const isCount = /^\s*\d{1,2}$/.test(sentence);
  return (
    next !== '' &&
    (/^\p{Ll}/u.test(next) || isCount || neverLast.test(last) || (isNumber && beforeNumber.test(last)))
  );
}
