// Listing 2,000 documents takes at most 12 times as long as 200, reading one takes no longer, and neither does making one
// of 100 lines against one of 10.
import { migrate } from '../server/db/migrations/migrate.ts';
import { openDatabase } from '../server/db/open-database.ts';
import { buildDocumentCustomer, buildDocumentLine } from '../test/builders/documents.ts';
import { median } from './median.ts';

const database = await openDatabase({ databaseClient: 'embedded', embeddedDbPath: 'memory://' });
await migrate(database);
const { owner, documents, create } = await buildDocumentCustomer(database);
const linesOf = (count: number) => ({ lines: Array.from({ length: count }, () => buildDocumentLine()) });

const few = await costs(200);
const many = await costs(2000);
compare('Listing 200 and 2,000 documents', few.list, many.list, 12);
compare('Reading one of 200 and of 2,000', few.one, many.one, 2);
const short = await costOf(() => create('PI', linesOf(10)));
compare('Making one of 10 and of 100 lines', short, await costOf(() => create('PI', linesOf(100))), 12);
await database.close();

async function costs(count: number) {
  let [document] = await documents.list(owner);
  for (let made = (await documents.list(owner)).length; made < count; made++) document = await create('PI');
  const id = document?.id ?? '';
  return {
    list: await costOf(() => documents.list(owner)),
    one: await costOf(() => documents.get(owner, id)),
  };
}

/** In milliseconds. */
async function costOf(work: () => Promise<unknown>): Promise<number> {
  const rounds: number[] = [];
  for (let round = 0; round < 15; round++) {
    const start = performance.now();
    await work();
    rounds.push(performance.now() - start);
  }
  return median(rounds);
}

function compare(what: string, usual: number, more: number, limit: number): void {
  const ratio = more / usual;
  console.log(
    `${what}: ${usual.toPrecision(3)} and ${more.toPrecision(3)} ms. Ratio ${ratio.toFixed(1)}, at most ${limit}.`,
  );
  if (ratio > limit) process.exitCode = 1;
}
