import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import type mysqlParser from 'ts-mysql-parser';
import type { TableRefContext } from 'ts-mysql-parser';

// Node and Vitest disagree on what the default import of this package is.
const {
  default: Parser,
  DerivedTableContext,
  SubqueryContext,
}: typeof mysqlParser = createRequire(import.meta.url)('ts-mysql-parser');

/** Fails if MySQL 8 would refuse one of the statements in the file, which MariaDB has accepted. */
export function checkStatements(file: string): void {
  const statements = new Set(readFileSync(file, 'utf8').split('\0').filter(Boolean));
  const refused = [...statements].flatMap((statement) => {
    const reason = refusal(statement);
    return reason ? [`${reason}:\n${statement}`] : [];
  });
  if (refused.length > 0) throw new Error(`MySQL 8 refuses what MariaDB accepts.\n\n${refused.join('\n\n')}`);
}

const tables: TableRefContext[] = [];
const parser = new Parser({
  version: '8.0.17',
  parserListener: { exitTableRef: (table) => tables.push(table) },
});

function refusal(statement: string): string | undefined {
  tables.length = 0;
  const { lexerError, parserError } = parser.parse(statement);
  const error = lexerError ?? parserError;
  if (error) return error.message;
  if (!/^\s*(UPDATE|DELETE)\b/i.test(statement)) return undefined;
  // Error 1093. The first table is the one that is changed.
  const [target, ...others] = tables;
  const isRead = others.some(
    (table) =>
      nameOf(table) === nameOf(target) &&
      isInside(table, SubqueryContext) &&
      !isInside(table, DerivedTableContext),
  );
  return isRead ? 'A subquery reads the table that the statement changes' : undefined;
}

const nameOf = (table: TableRefContext | undefined) => table?.text.replaceAll('`', '');

function isInside(
  table: TableRefContext,
  part: typeof SubqueryContext | typeof DerivedTableContext,
): boolean {
  let outer = table.parent;
  while (outer && !(outer instanceof part)) outer = outer.parent;
  return outer !== undefined;
}
