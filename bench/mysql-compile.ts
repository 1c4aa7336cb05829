import { createMysqlPool } from '../server/db/engine/mysql-database.ts';
import { compileMysqlQuery } from '../server/db/engine/mysql-dialect.ts';
import { startMariadb } from '../test/engines/mariadb.ts';

// Every statement is compiled anew. Beside the shortest answer a server on the same machine can give, that
// must not show: at most a tenth.
const limit = 0.1;
const text = 'SELECT $1::int AS answer';
const params = [1];
const compiled = compileMysqlQuery(text, params);

const server = await startMariadb();
const pool = createMysqlPool(server.url);
const query = await microseconds(3000, () => pool.query(compiled.text, compiled.params));
const compile = await microseconds(100_000, () => compileMysqlQuery(text, params));
await pool.end();
await server.stop();

const ratio = compile / query;
console.log(
  `query ${query.toFixed(1)} µs, compiling ${compile.toFixed(2)} µs: ${(ratio * 100).toFixed(1)} %`,
);
if (ratio > limit) process.exitCode = 1;

/** The mean time of a run, after a warm-up. */
async function microseconds(runs: number, task: () => unknown): Promise<number> {
  for (let run = 0; run < runs; run++) await task();
  const start = performance.now();
  for (let run = 0; run < runs; run++) await task();
  return ((performance.now() - start) * 1000) / runs;
}
