import { describe, expect, test } from 'vitest';
import { databaseTimestamp } from './database-timestamp.ts';
import { compileMysqlQuery } from './mysql-dialect.ts';
import type { SqlValue } from './parameter-values.ts';

const params = ['a', 'b'];

test.each<[string, string, string, string[]]>([
  ['a parameter named twice', 'x = $1 OR y = $1', 'x = ? OR y = ?', ['a', 'a']],
  ['a parameter not named', 'x = $2', 'x = ?', ['b']],
  ['numbers with leading zeros', '$01, $2', '?, ?', ['a', 'b']],
  ['casts of parameters', '$2::jsonb, $1::text', '?, ?', ['b', 'a']],
  ['casts of columns', 'count(*)::int, x::TEXT, y::bigint', 'count(*), x, y', []],
  ['unknown casts', 'x::int4, y::timestamptz', 'x::int4, y::timestamptz', []],
  ['NULLS LAST', 'ORDER BY x DESC\n  nulls  LAST, y', 'ORDER BY x DESC, y', []],
  ['words that only look alike', 'a$1, nulls_last, x NULLS FIRST', 'a$1, nulls_last, x NULLS FIRST', []],
  ['literals', "'$1 ? ::text -- it''s /* x' || $1", "'$1 ? ::text -- it''s /* x' || ?", ['a']],
  ['backslashes in literals', "x LIKE $1 ESCAPE '\\'", "x LIKE ? ESCAPE '\\\\'", ['a']],
  ['quoted names', '"order", "a""$1`b"', '`order`, `a"$1``b`', []],
  ['names in backquotes', '`x$1::text`', '`x$1::text`', []],
  ['comments', "a--it's $1\nb/*! $3 ' */c", 'a \nb c', []],
])('compiles %s', (_, text, mysqlText, mysqlParams) => {
  expect(compileMysqlQuery(text, params)).toEqual({ text: mysqlText, params: mysqlParams });
});

test.each([
  ['$3', 'Missing SQL parameter $3'],
  ['$0', 'Missing SQL parameter $0'],
  ['$$text$$', 'Dollar-quoted text cannot be sent to MySQL'],
  ['$tag$text$tag$', 'Dollar-quoted text cannot be sent to MySQL'],
  ['x ? y', 'Unexpected "?" in a statement'],
])('refuses %s', (text, message) => {
  expect(() => compileMysqlQuery(text, params)).toThrow(message);
});

describe('values', () => {
  test.each<[SqlValue, SqlValue]>([
    [databaseTimestamp('2024-05-01T16:09:10.123+08:00'), '2024-05-01 08:09:10.123'],
    ['2024-05-01T08:09:10.123Z', '2024-05-01T08:09:10.123Z'],
    ['a\0b', 'ab'],
    [undefined, null],
  ])('%j is sent as %j', (value, sent) => {
    expect(compileMysqlQuery('$1', [value]).params).toEqual([sent]);
  });
});
