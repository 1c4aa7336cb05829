import { foreignSign } from '../../../shared/currencies.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import { MAX_COLUMNS, MAX_ROWS, tableRefused, tableTooLarge } from './table-limits.ts';
import { openWorkbook, type WorkbookFiles } from './workbook-guard.ts';
import { readRelations, readXml } from './workbook-xml.ts';

const MAX_ROW_NUMBER = 10_000;
const DAY_MS = 86_400_000;
/** 1 January 1970, as workbooks count days. */
const EPOCH_DAY = 25_569;
const EPOCH_DAY_1904 = 24_107;

/** What a cell holds, as it stands in the file. */
interface Cell {
  type: string;
  style: number;
  value: string;
  /** Of merged cells the first holds what is seen in all rows down to this one. */
  lastRow: number;
}

/** A number is that of the digits that are shown at least, as codes have them. */
type Look = 'date' | 'percent' | number | { sign: string };

interface Workbook {
  files: WorkbookFiles;
  /** Paths, in the order of the tabs that are shown. Many tabs may name one. */
  sheets: ReadonlySet<string>;
  sharedTexts: string;
  /** What the styles make of a number, by their own numbers. */
  styles: ReadonlyMap<number, Look>;
  epochDay: number;
}

/** The texts of the first sheet in sight that has any. Formulas give the result that was stored with them. */
export async function readWorkbook(bytes: Buffer): Promise<string[][][]> {
  const files = await openWorkbook(bytes);
  try {
    const workbook = await describe(files);
    for (const sheet of workbook.sheets) {
      const rows = await sheetCells(workbook, sheet);
      if (rows.size > 0) return await cellTexts(workbook, rows);
    }
  } catch (error) {
    if (error instanceof DomainError) throw error;
    throw tableRefused('无法读取 XLSX，请确认文件未加密且格式有效');
  }
  throw tableRefused('工作簿没有可导入的数据');
}

async function describe(files: WorkbookFiles): Promise<Workbook> {
  const start = [...(await readRelations(files, '')).values()].find(({ kind }) => kind === 'officeDocument');
  if (!start || !files.has(start.target)) throw new Error('No workbook in the file');
  const relations = await readRelations(files, start.target);
  const part = (kind: string) => [...relations.values()].find((one) => one.kind === kind)?.target ?? '';
  const sheets = new Set<string>();
  let epochDay = EPOCH_DAY;
  await readXml(files, start.target, {
    open(name, { id = '', state = 'visible', date1904 = '' }) {
      const relation = name === 'sheet' ? relations.get(id) : undefined;
      if (relation?.kind === 'worksheet' && state === 'visible') sheets.add(relation.target);
      if (name === 'workbookPr' && /^(1|true)$/.test(date1904)) epochDay = EPOCH_DAY_1904;
    },
  });
  const styles = await readStyles(files, part('styles'));
  return { files, sheets, sharedTexts: part('sharedStrings'), styles, epochDay };
}

async function readStyles(files: WorkbookFiles, path: string): Promise<Map<number, Look>> {
  const ownFormats = new Map<number, string>();
  const styles = new Map<number, Look>();
  let count = 0;
  let isInCells = false;
  await readXml(files, path, {
    open(name, { numFmtId, formatCode = '' }) {
      const format = Number(numFmtId);
      if (name === 'numFmt') ownFormats.set(format, formatCode);
      if (name === 'cellXfs') isInCells = true;
      if (name !== 'xf' || !isInCells) return;
      const look = lookOf(format, ownFormats.get(format));
      if (look) styles.set(count, look);
      count++;
    },
    close(name) {
      if (name === 'cellXfs') isInCells = false;
    },
  });
  return styles;
}

function lookOf(id: number, code: string | undefined): Look | undefined {
  if (code === undefined) {
    if (id === 9 || id === 10) return 'percent';
    const isDate = (id >= 14 && id <= 22) || (id >= 27 && id <= 36) || (id >= 45 && id <= 58);
    return isDate && id !== 48 && id !== 49 ? 'date' : undefined;
  }
  // Behind a sign may stand whose it is: "[$$-409]". Before a date that stands alone, and "_€" is as wide a gap.
  const sign = foreignSign.exec(code.replace(/\[\$([^\]-]*)[^\]]*\]|_./g, '$1'))?.[0];
  if (sign) return { sign };
  // Without texts, colours, and what fills up the width.
  const plain = code.replace(/"[^"]*"|\[[^\]]*\]|[\\_*]./g, '');
  if (plain.includes('%')) return 'percent';
  const digits = /^0{2,}(?=;|$)/.exec(plain)?.[0].length;
  if (digits) return digits;
  return /[ymdhs]/i.test(plain) ? 'date' : undefined;
}

/** Each row by its number, with gaps for empty cells. Stops as soon as there is more than may be imported. */
async function sheetCells({ files }: Workbook, path: string): Promise<Map<number, Cell[]>> {
  const rows = new Map<number, Cell[]>();
  let row: Cell[] = [];
  let rowNumber = 0;
  let column = 0;
  let cell: Cell | undefined;
  let isPhonetic = false;
  await readXml(files, path, {
    open(name, { r, t = 'n', s, ref = '' }) {
      if (name === 'row') {
        rowNumber = Number(r ?? rowNumber + 1);
        column = 0;
        row = [];
      } else if (name === 'c') {
        column = r ? columnOf(r) : column + 1;
        cell = { type: t, style: Number(s ?? 0), value: '', lastRow: 0 };
      } else if (name === 'mergeCell') {
        const [top = 0, bottom = 0] = (ref.match(/\d+/g) ?? []).map(Number);
        const first = rows.get(top)?.[columnOf(ref) - 1];
        if (first) first.lastRow = bottom;
      } else if (name === 'rPh') isPhonetic = true;
    },
    close(name, text) {
      if (name === 'rPh') isPhonetic = false;
      if (cell && (name === 'v' || (name === 't' && !isPhonetic))) cell.value += text;
      // Formulas that were copied far below a list show nothing; WPS has a picture's formula for its result.
      if (name === 'c' && cell?.value && !cell.value.startsWith('=DISPIMG(')) {
        if (column > MAX_COLUMNS) throw tableTooLarge();
        row[column - 1] = cell;
      }
      if (name !== 'row' || row.length === 0) return;
      if (rows.set(rowNumber, row).size > MAX_ROWS || rowNumber > MAX_ROW_NUMBER) throw tableTooLarge();
    },
  });
  return rows;
}

/** "C7" is in column 3. */
function columnOf(reference: string): number {
  const letters = /^[A-Z]{1,3}/.exec(reference)?.[0] ?? '';
  return [...letters].reduce((column, letter) => column * 26 + letter.charCodeAt(0) - 64, 0);
}

/** As they stand in the file, then with those of merged cells in all their rows, then with only the short ones there. */
async function cellTexts(workbook: Workbook, rows: ReadonlyMap<number, Cell[]>): Promise<string[][][]> {
  const cells = [...rows.values()].flat();
  const shared = await sharedTexts(
    workbook,
    new Set(cells.filter(({ type }) => type === 's').map(({ value }) => Number(value))),
  );
  const textOf = (cell: Cell | undefined) =>
    (cell?.type === 's' ? shared.get(Number(cell.value)) : cell && ownText(workbook, cell)) ?? '';
  const width = Math.max(...Array.from(rows.values(), ({ length }) => length));
  const grid = [...rows].filter(([, row]) => row.some((cell) => textOf(cell).trim()));
  return [0, Number.POSITIVE_INFINITY, 50].map((longest) =>
    grid.map(([number, row], index) =>
      Array.from({ length: width }, (_, column) => {
        // A heading stays one, though it is merged with rows below it.
        const above = grid.slice(1, index).map(([, cells]) => cells[column]);
        const merged = textOf(above.find((cell) => cell && cell.lastRow >= number));
        return merged && merged.length <= longest ? merged : textOf(row[column]);
      }),
    ),
  );
}

function ownText({ styles, epochDay }: Workbook, { type, style, value }: Cell): string {
  if (type === 'e') return '';
  if (type === 'b') return String(value === '1');
  if (type === 'd') return value.slice(0, 10);
  if (type !== 'n' || value === '') return value;
  const number = Number(value);
  const look = styles.get(style);
  if (typeof look === 'object') return `${look.sign}${asShown(number)}`;
  if (look === 'percent') return `${asShown(number * 100)}%`;
  if (typeof look === 'number' && /^\d+$/.test(value)) return value.padStart(look, '0');
  const date = new Date(Math.round((number - epochDay) * DAY_MS));
  if (look !== 'date' || Number.isNaN(date.getTime())) return asShown(number);
  return date.toISOString().slice(0, 10);
}

/** Spreadsheets show 15 digits at most, so that a worked-out 30.1 doesn't read 30.100000000000001. */
function asShown(number: number): string {
  return String(Number(number.toPrecision(15)));
}

/** Only those that the rows name: a workbook keeps the texts of all its sheets in one place. */
async function sharedTexts(
  { files, sharedTexts: path }: Workbook,
  wanted: ReadonlySet<number>,
): Promise<Map<number, string>> {
  const texts = new Map<number, string>();
  let index = -1;
  let isPhonetic = false;
  await readXml(files, path, {
    open(name) {
      if (name === 'si') index++;
      if (name === 'rPh') isPhonetic = true;
    },
    close(name, text) {
      if (name === 'rPh') isPhonetic = false;
      if (name === 't' && !isPhonetic && wanted.has(index)) texts.set(index, (texts.get(index) ?? '') + text);
    },
    isDone: () => texts.size === wanted.size && !wanted.has(index),
  });
  return texts;
}
