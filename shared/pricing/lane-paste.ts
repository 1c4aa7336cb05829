import { type LaneRateInput, laneRateInputSchema, unitOf } from './lane-rates.ts';
import { PricingRefusal } from './pricing-refusal.ts';

// Rates as a forwarder sends them: a line for each lane, copied from a table or a message.

const MAX_LINES = 200;

interface LanePasteDefaults {
  currency: string;
  validFrom: string;
  validUntil: string;
}

export interface LanePasteRow {
  /** Counted from 1. */
  line: number;
  value: LaneRateInput | null;
  error: string;
}

/** Every line gives exactly what it says, or an error. */
export function parseLanePaste(pasted: string, defaults: LanePasteDefaults): LanePasteRow[] {
  const lines = pasted.trim().split(/\r?\n/);
  if (lines.length > MAX_LINES) throw new PricingRefusal(`每次最多导入 ${MAX_LINES} 行`);
  return lines.flatMap((text, index) => {
    if (!text.trim() || (index === 0 && isHeader(text))) return [];
    return [{ line: index + 1, ...readLane(text, defaults) }];
  });
}

function isHeader(line: string): boolean {
  return /航线|origin|route/i.test(line) && /柜型|container/i.test(line);
}

function readLane(line: string, defaults: LanePasteDefaults): Omit<LanePasteRow, 'line'> {
  const [route, type, price, ...others] = cellsOf(line) ?? [];
  if (route === undefined || type === undefined || price === undefined || others.length > 0) {
    return failure('需要三列：航线、柜型、价格；金额含逗号时请用制表符或 CSV 引号');
  }
  const ports = route.split(/→|->|至|—>|\/|\s-\s/).map((port) => port.trim());
  if (ports.length !== 2 || ports.includes('')) return failure('航线请写成「Shenzhen → Hamburg」');
  const amount = readPrice(price, defaults.currency);
  if (!amount) return failure('价格无法识别，请填写数字及币种');

  const containerType = type.toUpperCase();
  const { data, error } = laneRateInputSchema.safeParse({
    ...defaults,
    ...amount,
    originPort: ports[0],
    destinationPort: ports[1],
    containerType,
    unit: unitOf(containerType),
  });
  return data ? { value: data, error: '' } : failure(error.issues.map(({ message }) => message).join('；'));
}

const failure = (error: string) => ({ value: null, error });

/** Null when a quotation mark is left open. */
function cellsOf(line: string): string[] | null {
  const delimiter = ['\t', '|'].find((mark) => line.includes(mark)) ?? ',';
  const cells = [''];
  let quoted = false;
  for (let index = 0; index < line.length; index += 1) {
    const character = line.charAt(index);
    if (character === delimiter && !quoted) {
      cells.push('');
    } else if (character !== '"') {
      cells.push(cells.pop() + character);
    } else if (quoted && line[index + 1] === '"') {
      cells.push(`${cells.pop()}"`);
      index += 1;
    } else {
      quoted = !quoted;
    }
  }
  return quoted ? null : cells.map((cell) => cell.trim());
}

const currencySigns = { $: 'USD', '€': 'EUR', '¥': 'CNY' };

function readPrice(cell: string, defaultCurrency: string): { currency: string; rate: number } | null {
  // Chinese keyboards write "￥" and full-width digits.
  const price = cell.normalize('NFKC').toUpperCase();
  const code = /\b(?:CNY|USD|EUR|GBP|JPY|AUD|CAD|HKD)\b/.exec(price)?.[0];
  const sign = Object.entries(currencySigns).find(([mark]) => price.includes(mark));
  const currency = code ?? sign?.[1] ?? defaultCurrency;
  const number = price.replaceAll(currency, '').replace(/[$€¥\s]/g, '');
  // A comma that doesn't part thousands may mean decimals: "1200,50" is not 120050.
  if (!/^(?:\d+|\d{1,3}(?:,\d{3})+)(?:\.\d+)?$/.test(number)) return null;
  return { currency, rate: Number(number.replaceAll(',', '')) };
}
