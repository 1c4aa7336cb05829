// Refusing a hostile workbook takes at most 60 MiB, whatever it holds; 200 products map in at most 25 times the time of 10.
import { spawnSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { ZipFile } from 'yazl';
import { mapProductRow, readProductTable } from '../server/services/products/product-table.ts';
import { suggestMapping } from '../shared/products/product-import.ts';

const MEMORY_LIMIT_MIB = 60;
const TIME_LIMIT = 25;
const MIB = 1024 * 1024;

const [, , path] = process.argv;
if (path) await refuse(path);
else {
  const results = [await measureMemory(), measureMapping()];
  if (results.includes(false)) process.exitCode = 1;
}

async function measureMemory(): Promise<boolean> {
  const row = '<row><c t="inlineStr"><is><t>x</t></is></c></row>';
  const files = {
    'far too much': ' '.repeat(300 * MIB),
    'many rows': `<worksheet>${row.repeat((45 * MIB) / row.length)}</worksheet>`,
    'one endless text': `<worksheet><row><c><v>${'1'.repeat(45 * MIB)}</v></c></row></worksheet>`,
    'many empty rows': `<worksheet>${'<row/>'.repeat((45 * MIB) / 6)}</worksheet>`,
  };
  const folder = mkdtempSync(join(tmpdir(), 'bench-workbook-'));
  const growths: number[] = [];
  for (const [name, sheet] of Object.entries(files)) {
    const file = join(folder, 'book.xlsx');
    writeFileSync(file, hidingItsSize(await workbookWith(sheet)));
    // In a process of its own, since what was the most so far is never less again.
    const { stdout } = spawnSync(process.execPath, [import.meta.filename, file], { encoding: 'utf8' });
    const [growth = Number.NaN, message] = JSON.parse(stdout);
    growths.push(growth);
    console.log(`${name}: ${growth.toFixed(0)} MiB, at most ${MEMORY_LIMIT_MIB}. ${message}`);
  }
  rmSync(folder, { recursive: true });
  return growths.every((growth) => growth <= MEMORY_LIMIT_MIB);
}

/** After a usual workbook, so that only the hostile one counts. */
async function refuse(path: string): Promise<void> {
  const usual = await workbookWith(
    '<worksheet><row><c><v>1</v></c></row><row><c><v>2</v></c></row></worksheet>',
  );
  await readProductTable(usual, '.xlsx');
  const bytes = readFileSync(path);
  const before = process.resourceUsage().maxRSS;
  const refusal = await readProductTable(bytes, '.xlsx').catch((error: Error) => error.message);
  console.log(JSON.stringify([(process.resourceUsage().maxRSS - before) / 1024, refusal]));
}

function workbookWith(sheet: string): Promise<Buffer> {
  const type = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
  const relation = (kind: string, target: string) =>
    `<Relationships><Relationship Id="r1" Type="${type}/${kind}" Target="${target}"/></Relationships>`;
  const zip = new ZipFile();
  for (const [name, content] of Object.entries({
    '_rels/.rels': relation('officeDocument', 'xl/workbook.xml'),
    'xl/workbook.xml': '<workbook><sheets><sheet r:id="r1"/></sheets></workbook>',
    'xl/_rels/workbook.xml.rels': relation('worksheet', 'sheet.xml'),
    'xl/sheet.xml': sheet,
  })) {
    zip.addBuffer(Buffer.from(content), name);
  }
  zip.end();
  return buffer(zip.outputStream as NodeJS.ReadableStream);
}

/** The list at the end of the archive says that each file is small. */
function hidingItsSize(archive: Buffer): Buffer {
  const signature = Buffer.from('PK\x01\x02', 'latin1');
  for (let at = archive.indexOf(signature); at >= 0; at = archive.indexOf(signature, at + 1)) {
    archive.writeUInt32LE(1000, at + 24);
  }
  return archive;
}

function measureMapping(): boolean {
  const headers = ['型号', '品名', 'EXW 基价', '图片', '规格', '币种'];
  const row = [
    'A-1',
    '水泵',
    '1,250.50',
    'https://a.example/1.jpg; https://a.example/2.jpg',
    '1.5 kW',
    'usd',
  ];
  const mapping = suggestMapping(headers);
  const best = (rows: number) => {
    const table = Array<string[]>(rows).fill(row);
    const rounds = Array.from({ length: 2000 }, () => {
      const start = performance.now();
      for (const cells of table) mapProductRow(cells, mapping);
      return performance.now() - start;
    });
    return Math.min(...rounds);
  };
  best(200);
  const ratio = best(200) / best(10);
  console.log(`200 products take ${ratio.toFixed(1)} times as long as 10, at most ${TIME_LIMIT}.`);
  return ratio <= TIME_LIMIT;
}
