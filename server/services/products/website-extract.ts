import { type CheerioAPI, load } from 'cheerio';
import { DomainError } from '../../../shared/domain-error.ts';
import { emptyProduct, type ProductInput } from '../../../shared/products/product.ts';

const MAX_SCRIPTS = 20;
const MAX_SCRIPT = 256_000;
const MAX_DEPTH = 8;
const MAX_LIST = 100;
const MAX_SPECS = 60;
const MAX_PICTURES = 30;

const descriptions = [
  '.product-description',
  '.product-detail',
  '.product-details',
  '[itemprop=description]',
];
const pictures = [
  '.product img',
  '.product-images img',
  'img.product',
  'img.product-images',
  '[itemprop=image]',
  'main img',
];
const marks = [
  '[itemtype*=Product]',
  '[itemprop=sku]',
  '.product-description',
  '.product-detail',
  '.product-details',
];

export interface FoundOnPage {
  product: ProductInput;
  /** What the owner has to look out for. */
  warning: string;
}

/** The product that a page is about. Its prices are for others: the owner fills in costs and prices by hand. */
export function extractProductWebsite(html: string, address: string): FoundOnPage {
  const $ = load(html);
  const title = clean($('title').first().text(), 200);
  if (/just a moment|verify you are human|captcha|访问过于频繁|安全验证/i.test(title)) {
    throw new DomainError('WEBSITE_BLOCKED', 422, '网站要求人机验证，无法自动抓取，请改用文档导入');
  }
  const data = structuredProduct($);
  $('script, style, nav, footer, header, iframe, noscript').remove();
  const meta = (name: string) => $(`meta[property="${name}"]`).attr('content');

  const specs = specifications($);
  const name = clean(data?.name ?? ($('h1').first().text().trim() || meta('og:title')?.trim() || title), 200);
  const isProduct =
    data ||
    meta('og:type') === 'product' ||
    $(marks.join()).length > 0 ||
    (name && Object.keys(specs).length > 0);
  if (!name || !isProduct) {
    throw new DomainError(
      'WEBSITE_NOT_PRODUCT',
      422,
      '未识别到产品详情，可能是首页、列表页或需要 JavaScript 才能显示，请粘贴具体产品页或改用文档导入',
    );
  }
  const description =
    data?.description ??
    $('meta[name="description"]').attr('content') ??
    meta('og:description') ??
    $(descriptions.join()).first().text();
  return {
    product: {
      ...emptyProduct,
      model: clean(data?.sku ?? data?.mpn ?? $('[itemprop=sku]').first().text(), 120),
      name,
      specifications: clean(description, 5000),
      specs,
      images: pictureAddresses($, [data?.image, meta('og:image')], address),
    },
    warning: '待核实 · 官网只提取标题、描述、规格与图片；价格需人工填写。',
  };
}

type StructuredData = Record<string, unknown>;

/** What the page tells search engines about its product. */
function structuredProduct($: CheerioAPI): StructuredData | undefined {
  for (const script of $('script[type="application/ld+json"]').slice(0, MAX_SCRIPTS)) {
    const text = $(script).text();
    if (text.length > MAX_SCRIPT) continue;
    try {
      const data = findProduct(JSON.parse(text));
      if (data) return { ...data, name: read(read(data.name)), description: read(read(data.description)) };
    } catch {
      // Many pages hold one that is broken. The others still count.
    }
  }
  return undefined;
}

/** Many shops hold HTML in their data, and some escape it twice. "Pipe <3 mm" and "A&B" are none. */
function read(text: unknown): unknown {
  if (typeof text !== 'string' || !/&#?\w+;|<\/[a-z]|<br\b/i.test(text)) return text;
  const isHtml = /<\/[a-z]|<br\b/i.test(text);
  const spaced = text.replace(/<(?=\/?(?:br|div|h\d|li|p|t[dhr])\b)/gi, ' <');
  return load(isHtml ? spaced : text.replaceAll('<', '&lt;'))('body').prop('innerText');
}

function findProduct(value: unknown, depth = 0): StructuredData | undefined {
  if (depth > MAX_DEPTH || typeof value !== 'object' || value === null) return undefined;
  if (Array.isArray(value)) {
    for (const item of value.slice(0, MAX_LIST)) {
      const found = findProduct(item, depth + 1);
      if (found) return found;
    }
    return undefined;
  }
  const data = value as StructuredData;
  if ([data['@type']].flat().includes('Product')) return data;
  return findProduct(data['@graph'], depth + 1) ?? findProduct(data.mainEntity, depth + 1);
}

function specifications($: CheerioAPI): Record<string, string> {
  const specs = new Map<string, string>();
  for (const row of $('tr, dl').slice(0, MAX_SPECS)) {
    const [key = '', value = ''] = $(row)
      .find('th, td, dt, dd')
      .slice(0, 2)
      .toArray()
      .map((cell) => clean($(cell).text()));
    const isPrice = /price|价格|售价|金额|成本/i.test(key);
    const isShort = key.length <= 120 && value.length <= 2000;
    if (key && value && isShort && !isPrice) specs.set(key, value);
  }
  return Object.fromEntries(specs);
}

function pictureAddresses($: CheerioAPI, named: unknown[], page: string): string[] {
  const all = $(pictures.join());
  const own = all.not((_, picture) => leadsAway($(picture).closest('a').attr('href'), page)).slice(0, 20);
  const isNamed = named.flat().some(Boolean);
  // Some galleries lead to pages of their own, as other goods do: only their first picture is surely the product's.
  const shown = (own.length > 0 || isNamed ? own : all.first())
    .toArray()
    .map((picture) => $(picture).attr('src') ?? $(picture).attr('data-src'));
  const addresses = [...named.flat(), ...shown]
    .map((picture) =>
      typeof picture === 'object' && picture !== null && 'url' in picture ? picture.url : picture,
    )
    .map((picture) => (typeof picture === 'string' ? URL.parse(picture, page) : null))
    .filter((url) => url !== null && /^https?:$/.test(url.protocol) && !url.username && !url.password)
    .map((url) => url?.href ?? '');
  return [...new Set(addresses)].slice(0, MAX_PICTURES);
}

/** Pictures of other goods lead to their pages, those of a gallery to a larger picture or to nowhere else. */
function leadsAway(link = '', page: string): boolean {
  const [from, to] = [URL.parse(page), URL.parse(link, page)];
  if (!from || !to?.protocol.startsWith('http') || /\.(?:avif|gif|jpe?g|png|webp)(?![a-z])/i.test(to.href))
    return false;
  // Some shops have one path for all goods, and tell them apart behind it.
  const isOther = ([name, value]: [string, string]) => (from.searchParams.get(name) ?? value) !== value;
  return pathOf(to) !== pathOf(from) || [...to.searchParams].some(isOther);
}

const pathOf = ({ pathname }: URL) => pathname.replace(/\/$/, '');

function clean(text: unknown, limit?: number): string {
  return String(text ?? '')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, limit);
}
