import { expect, test } from 'vitest';
import { csvDocument } from './csv.ts';

test('an exported table holds every text as it is and runs no formula', () => {
  const rows = [
    ['备注名', '号码'],
    ['Al "Bo", Ltd', ' =1+1'],
    [null, 0],
  ];
  expect(csvDocument(rows)).toBe('\uFEFF"备注名","号码"\r\n"Al ""Bo"", Ltd","\' =1+1"\r\n"","0"');
});
