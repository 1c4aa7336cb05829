// How the checks of what a model claims grow with its text: ten times the text may take 15 times as long at most.
import { ungroundedCommercialClaim } from '../server/services/commercial-claims/evidence-check.ts';
import { ungroundedTextClaim } from '../server/services/commercial-claims/text-source-check.ts';

const tier = { quantity: '1-999', unitPrice: 'USD 5' };
const evidence = {
  products: [{ model: 'A100', leadTime: '15 days', tierPrices: [tier] }],
  quotes: [],
  today: '',
};
/**
 * Each part is repeated 20,000 and 200,000 times: the ten digits alone become one number of
 * 200,000 or 2,000,000 digits. The parts after the first hold no complete offer, just long runs of
 * digits, commas or blanks.
 */
const texts: Record<string, string> = {
  sentences: 'We can send A100 at USD 5 for 500 pcs within 15 days. Which colour do you need? ',
  'digits alone': '1234567890',
  'digits and commas': '1,2,,3,',
  'digits and blanks': '12   3 ',
  blanks: 'price          ',
};

for (const [name, part] of Object.entries(texts)) {
  for (const [check, run] of Object.entries({
    evidence: (text: string) => ungroundedCommercialClaim(text, evidence),
    source: (text: string) => ungroundedTextClaim(text, 'A100 is USD 5, 1-999 pcs, 15 days'),
  })) {
    const [short, long] = [20_000, 200_000].map((times) => median(() => run(part.repeat(times))));
    console.log(`${name}, ${check}: ${short?.toFixed(1)} ms, ten times as long ${long?.toFixed(1)} ms`);
  }
}

function median(run: () => unknown): number {
  const times = Array.from({ length: 7 }, () => {
    const start = performance.now();
    run();
    return performance.now() - start;
  });
  // Seven sorted times have their middle at index 3. Without the comparison function they would be
  // sorted as text, 10 before 9.
  return times.sort((a, b) => a - b)[3] ?? 0;
}
