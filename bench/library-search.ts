// A reply by rules over ten times as many library entries takes at most 12 times as long.
import { bindStores } from '../server/db/bind-stores.ts';
import { createDatabase } from '../server/db/engine/database.ts';
import { migrate } from '../server/db/migrations/migrate.ts';
import { knowledgeSubscriptions } from '../server/db/training/knowledge-subscriptions.ts';
import { trainingLibrary } from '../server/db/training/training-library.ts';
import { resolveLibrary } from '../server/services/training/training-library-resolution.ts';
import { median } from './median.ts';

const LIMIT = 12;
const [FEW, MANY] = [500, 5000];

const database = await createDatabase({ databaseClient: 'embedded', embeddedDbPath: 'memory://' });
await migrate(database);
const library = bindStores(database, trainingLibrary, knowledgeSubscriptions);
const kinds = ['qa', 'qa', 'qa', 'snippet', 'policy'] as const;

async function ownerOf(count: number): Promise<string> {
  const ownerUserId = `owner of ${count}`;
  for (let place = 0; place < count; place++) {
    await library.saveTrainingLibraryEntry({
      id: `${count}-${place}`,
      ownerUserId,
      accountId: null,
      kind: kinds[place % 5] ?? 'qa',
      question: `What is the price of model AB${place} for 100 pcs?`,
      answer: `The price of AB${place} depends on quantity and packing, FOB Ningbo.`,
      tags: [],
      languages: ['en'],
      priority: 100,
      enabled: true,
      status: 'active',
      source: 'manual',
      verified: true,
      hitCount: 0,
      fingerprint: `${place}`,
    });
  }
  return ownerUserId;
}

async function duration(owner: string): Promise<number> {
  const start = performance.now();
  await resolveLibrary(library, owner, 'Price of AB200 and your lead time, please?', null);
  return performance.now() - start;
}

const [small, large] = [await ownerOf(FEW), await ownerOf(MANY)];
const times: { few: number[]; many: number[] } = { few: [], many: [] };
for (let round = 0; round < 9; round++) {
  times.few.push(await duration(small));
  times.many.push(await duration(large));
}
const [few, many] = [median(times.few), median(times.many)];
const ratio = many / few;
console.log(
  `Library: ${few.toFixed(0)} ms with ${FEW} entries, ${many.toFixed(0)} ms with ${MANY}. Ratio ${ratio.toFixed(1)}, at most ${LIMIT}.`,
);
process.exit(ratio > LIMIT ? 1 : 0);
