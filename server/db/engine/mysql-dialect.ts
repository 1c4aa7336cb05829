import { mysqlParam, type SqlValue } from './parameter-values.ts';

// The first alternatives take quoted text, names and comments whole, so that nothing inside them is
// rewritten.
const token = new RegExp(
  [
    /'[^']*(?:''[^']*)*'/,
    /"[^"]*(?:""[^"]*)*"/,
    /`[^`]*`/,
    /--[^\n]*/,
    /\/\*[\s\S]*?\*\//,
    /\$(\d+)(?:::[a-z_]\w*)?/,
    /\$(?:[a-z_]\w*)?\$/,
    /::(?:text|integer|int|bigint)\b/,
    /\s+nulls\s+last\b/,
    /[a-z_][\w$]*/,
    /\?/,
  ]
    .map(({ source }) => source)
    .join('|'),
  'gi',
);

/**
 * Turns a statement written for PostgreSQL into MySQL's form: placeholders, casts, quoted names, backslashes
 * and NULLS LAST. A parameter is sent once for every place that names it.
 */
export function compileMysqlQuery(
  text: string,
  params: readonly SqlValue[] = [],
): { text: string; params: SqlValue[] } {
  const compiled: SqlValue[] = [];
  const mysqlText = text.replace(token, (found: string, number?: string) => {
    if (number !== undefined) {
      const position = Number(number);
      if (position < 1 || position > params.length) throw new Error(`Missing SQL parameter $${number}`);
      compiled.push(mysqlParam(params[position - 1]));
      return '?';
    }
    if (found.startsWith("'")) return found.replaceAll('\\', '\\\\');
    if (found.startsWith('"')) return `\`${found.slice(1, -1).replaceAll('""', '"').replaceAll('`', '``')}\``;
    if (found.startsWith('--') || found.startsWith('/*')) return ' ';
    if (found.startsWith('::') || /^\s/.test(found)) return '';
    if (found.startsWith('$')) throw new Error('Dollar-quoted text cannot be sent to MySQL');
    if (found === '?') throw new Error('Unexpected "?" in a statement');
    return found;
  });
  return { text: mysqlText, params: compiled };
}
