// Searching ten times as many entries takes at most 15 times as long, also for the longest text that may be searched for.
import { createDatabase } from '../server/db/engine/database.ts';
import { knowledgeRepository } from '../server/db/knowledge/knowledge-repository.ts';
import { migrate } from '../server/db/migrations/migrate.ts';

const LIMIT = 15;
const FEW = 500;
const MANY = 5000;
const ROUNDS = 9;

const database = await createDatabase({ databaseClient: 'embedded', embeddedDbPath: 'memory://' });
await migrate(database);
const knowledge = knowledgeRepository(database);
const question = 'Your price for model AB200 is too expensive, 请问交期和付款方式，FOB Ningbo? ';
const text = question.repeat(100).slice(0, 6000);

const entry = (place: number) => ({
  data: {
    kind: 'case',
    scene: `第 ${place} 个客户嫌贵`,
    customerSay: `Model AB${place} is cheaper elsewhere, what about the delivery?`,
    blocker: '规格和交期没有对齐',
    response: '先请客户说明对方的规格，再逐项对比。',
    result: '未知',
    reusableLines: [`Could you share the specification of model AB${place}?`],
    source: { author: '', title: '个人编写', url: '' },
  },
});

/** An owner with so many entries beside those that everybody has. */
async function ownerOf(count: number): Promise<string> {
  const owner = `owner of ${count}`;
  await knowledge.importRows(
    owner,
    Array.from({ length: count }, (_, place) => entry(place)),
  );
  return owner;
}

/** In ms. */
async function duration(owner: string): Promise<number> {
  const start = performance.now();
  await knowledge.search(owner, text);
  return performance.now() - start;
}

const [small, large] = [await ownerOf(FEW), await ownerOf(MANY)];
const times: { few: number[]; many: number[] } = { few: [], many: [] };
for (let round = 0; round < ROUNDS; round++) {
  times.few.push(await duration(small));
  times.many.push(await duration(large));
}
const [few, many] = [median(times.few), median(times.many)];
console.log(
  `Search: ${few.toFixed(0)} ms in ${FEW} entries, ${many.toFixed(0)} ms in ${MANY}. Ratio ${(many / few).toFixed(1)}, at most ${LIMIT}.`,
);
process.exit(many / few > LIMIT ? 1 : 0);

function median(values: number[]): number {
  return values.sort((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN;
}
