import { type Currency, currencies, currencyNames, foreignSign } from '../../../shared/currencies.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import { emptyProduct } from '../../../shared/products/product.ts';
import {
  type ColumnMapping,
  type FoundProduct,
  fieldValue,
  type ImportField,
  type ProductIntake,
} from '../../../shared/products/product-import.ts';
import { fitsTextColumn } from '../../../shared/settings/workbench-settings.ts';
import { decodedText } from '../../../shared/text.ts';
import { MAX_COLUMNS, MAX_ROWS, tableRefused, tableTooLarge } from './table-limits.ts';

const MAX_CELL = 5000;
const MAX_RECORD = 100_000;

/** A price list as headings and rows of texts, before anybody says what its columns mean. */
export async function readProductTable(
  bytes: Buffer,
  extension: string,
): Promise<Pick<ProductIntake, 'headers' | 'rows'> & { warning: string }> {
  if (extension === '.csv') {
    return { ...previewOf(await readCsv(bytes)), warning: '表头映射确认后先生成草稿，不会直接写入产品库。' };
  }
  const { readWorkbook } = await import('./workbook-rows.ts');
  return {
    ...previewOf(...(await readWorkbook(bytes))),
    warning: '读取首个非空工作表；公式只读取已有结果，不执行计算。所有结果需逐条核实。',
  };
}

async function readCsv(bytes: Buffer): Promise<string[][]> {
  const { parse } = await import('csv-parse/sync');
  const text = decodedText(bytes);
  if (text === undefined) throw tableRefused('CSV 编码无法识别，请另存为 UTF-8 CSV');
  try {
    return parse(text, {
      bom: true,
      record_delimiter: ['\r\n', '\n', '\r'],
      relax_column_count: true,
      skip_empty_lines: true,
      max_record_size: MAX_RECORD,
      to: MAX_ROWS + 1,
      // A record of empty cells has no size, and ten million of them would keep everybody waiting.
      cast(cell, { index }) {
        if (index >= MAX_COLUMNS) throw tableTooLarge();
        return cell;
      },
    });
  } catch (error) {
    if (error instanceof DomainError) throw error;
    throw tableRefused('CSV 格式无效，请检查分隔符和引号');
  }
}

/** Of a list, or of a fuller form of it that isn't too large, as it is with terms beside all products in each row. */
function previewOf(grid: string[][] = [], ...fuller: string[][][]): Pick<ProductIntake, 'headers' | 'rows'> {
  if (grid.length < 2) throw tableRefused('需要一行表头和至少一行产品数据');
  if (grid.length > MAX_ROWS || grid.some((row) => row.length > MAX_COLUMNS)) throw tableTooLarge();
  if (grid.some((row) => row.some((cell) => cell.length > MAX_CELL)) || !fitsTextColumn(grid)) {
    throw tableRefused('预览内容过大，请减少行数或移除长文本列后再导入');
  }
  const [first = [], ...rows] = fuller.find((list) => fitsTextColumn(list)) ?? grid;
  return {
    headers: first.map((header, column) => header.trim() || `未命名列 ${column + 1}`),
    rows: rows.map((row) => first.map((_, column) => row[column]?.trim() ?? '')),
  };
}

/**
 * One row as a product. An empty cell leaves its field as it is in a new one. "$12.5" is an amount only where the row names
 * the currency, or the heading of the price means dollars, too.
 */
export function mapProductRow(row: string[], mapping: ColumnMapping, headers: string[] = []): FoundProduct {
  const columnOf = (name: ImportField) => mapping.find(({ field }) => field === name)?.column ?? -1;
  const isNamed = Boolean(row[columnOf('costCurrency')]?.trim());
  const headed = currencyIn(headers[columnOf('exwPrice')]);
  const product: FoundProduct = { ...emptyProduct, ...(headed && { costCurrency: headed }) };
  for (const { column, field } of mapping) {
    const text = row[column]?.trim();
    if (!text) continue;
    const hasCurrency = isNamed || (headed && currencyIn(text) === headed);
    const amount = hasCurrency && fieldValue(field, text.replace(foreignSign, ''));
    Object.assign(product, { [field]: typeof amount === 'number' ? amount : fieldValue(field, text) });
  }
  return product;
}

/** Beside their codes and Chinese names. */
const otherNames: Partial<Record<Currency, string>> = {
  CNY: 'RMB|[¥￥]|(?<![美欧日澳加港坡])元',
  USD: '(?:US)?\\$|美金',
  EUR: '€',
  GBP: '£',
};
const patterns = currencies.map((code) => {
  const names = [code, currencyNames[code], otherNames[code] ?? code].join('|');
  return { code, pattern: new RegExp(`(?<![a-z])(?:${names})(?![a-z])`, 'i') };
});

/** What a heading or an amount names, unless it names two: "单价（美元）", "RMB, 1 USD = 7.1". */
function currencyIn(text = ''): Currency | undefined {
  const [found, ...others] = patterns.filter(({ pattern }) => pattern.test(text));
  return others.length === 0 ? found?.code : undefined;
}
