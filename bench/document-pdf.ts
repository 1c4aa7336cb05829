// A document of 100 lines takes at most 10 times as long to draw as one of 10. One page without pictures has at most
// 100 KB.
import { join } from 'node:path';
import { renderDocumentPdf } from '../server/services/documents/pdf/document-pdf.ts';
import type { DocumentLanguage } from '../shared/documents/document-types.ts';
import { buildDocumentLine, buildDocumentPayload } from '../test/builders/documents.ts';
import { applicationRoot } from '../tools/runtime/roots.ts';
import { median } from './median.ts';

const ROUNDS = 9;

const draw = (count: number, language: DocumentLanguage = 'en') =>
  renderDocumentPdf(
    {
      type: 'PI',
      number: 'PI-1',
      status: 'draft',
      createdAt: new Date().toISOString(),
      payload: buildDocumentPayload({
        language,
        lines: Array.from({ length: count }, () => buildDocumentLine()),
      }),
    },
    join(applicationRoot, 'resources'),
  );

async function timeOf(count: number): Promise<number> {
  const start = performance.now();
  await draw(count);
  return performance.now() - start;
}

await draw(1);
const few: number[] = [];
const many: number[] = [];
for (let round = 0; round < ROUNDS; round += 1) {
  few.push(await timeOf(10));
  many.push(await timeOf(100));
}
const [short, long] = [median(few), median(many)];
console.log(
  `10 lines: ${short.toFixed(0)} ms; 100 lines: ${long.toFixed(0)} ms, ${(long / short).toFixed(1)} times`,
);
for (const language of ['en', 'zh'] as const) {
  console.log(`One page, ${language}: ${((await draw(1, language)).length / 1000).toFixed(0)} KB`);
}
