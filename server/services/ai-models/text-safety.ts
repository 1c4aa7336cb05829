import { containsPrivateKnowledge } from '../../../shared/knowledge/private-content.ts';
import { cutText } from '../../../shared/text.ts';

const privateLine =
  /成本(?!、?(?:保险费)?加运费$)|利润|毛利|底价|采购价|进货价|exwPrice|basePrice|profit|costCurrency|packagingCost|freightCost|\b(?:internal|our|factory|purchase)\s+cost/i;

/** The text without its lines on costs and profits: no model reads them and no customer. */
export function draftSafeText(text: string): string {
  if (containsPrivateKnowledge(text)) return '';
  return text
    .split(/\r?\n|(?<=[。;；])/)
    .filter((line) => !privateLine.test(line))
    .join('\n');
}

/** The name of a fact that tells who makes or sells the product. How to reach them shows in the fact itself. */
const supplierName =
  /^\s*(?:manufacturer|maker|producer|factory|supplier|vendor|seller|exporter|company)s?(?:\s+(?:name|contact|info\p{L}*|details))*\s*$|^\s*(?:made|manufactured) by\s*$|(?:厂[家商名址]|制造商|生产(?:[厂商]|企业)|供[应货]商|联系人|公司名称)[^保证]*$/iu;
/** "Factory: ISO 9001", "Manufacturer: OEM" and "Company: your logo" name nobody. */
const namesNobody = /^\W*(?:OEM|ODM|ISO|BSCI|your|we)(?!\p{L})/iu;
const leadsToSupplier = (name: string, value: string) =>
  (supplierName.test(name) && !namesNobody.test(value)) ||
  (/(?:address|^\s*add\.?|地址)\s*$/i.test(name) && personOrPlace.test(value));
const supplierPrice =
  /进价|进货价|采购价|成本价|底价|批发价|代发价|出厂价|拿货价|供货价|最低价|(?:ex-?factory|factory|purchase|buying|lowest|minimum|cost|supplier|wholesale)\s+price/i;
/** A cost with its figure: "运行成本低" and "降低人工成本50%" only praise the product. */
const statedCost = new RegExp(
  [
    '(?<!(?:降低|减少|节[省约])\\p{Script=Han}{0,4})(?:成本|含税|利润|毛利|佣金)[率价]?\\s*[:：约为]?\\s*[¥￥]?\\s*\\d',
    '\\d\\s*元(?!\\p{Script=Han})',
    '\\b(?:our|factory|unit|net)\\s+cost(?!\\s+(?:saving|reduction))',
    '^[\\s(（•*-]*(?:(?:material|labou?r|production)\\s+)?cost\\s*[:：]?\\s*[^\\s\\d]{0,3}\\s*\\d',
  ].join('|'),
  'iu',
);
/** Part numbers look like telephone numbers. */
const partNumber =
  '(?:P/N|[Pp]art|[Ii]tem|[Mm]odel|[Rr]ef|[Cc]ode|EAN|OEM?|[型货件料编]号|条码)(?:\\s*(?:[Nn]o|[Nn]umber|[Cc]ode))?[\\s.:：#]*';
/** Who tested a product may be named. */
const laboratory =
  '(?:issued|tested|certified|approved) by [^,;]{0,60}|(?:Testing|Inspection|Certification)[^,;]{0,30}';
/** What a description of goods says only of people: how to reach them, and companies. */
const supplierTrace = new RegExp(
  [
    `(?<![\\d.]|${partNumber})(?:(?:\\+?86[- ]?)?1[3-9]\\d(?:[- ]?\\d{4}){2}|0(?:10|2\\d)[-) ]+\\d{4}[- ]?\\d{4}|0[3-9]\\d{2}[-) ]+\\d{3,4}[- ]?\\d{4})(?!\\d)`,
    '(?:\\+|\\b00)86(?:[- ]?\\d){9}',
    '\\w@[\\w-]+\\.[a-z]{2}',
    '(?:(?:^|[:：])\\s*(?:https?://|www\\.)\\S+|(?:https?://|www\\.)[\\w.-]+\\W?)\\s*$',
    '(?:微信|旺旺|QQ|[Ww]e[Cc]hat)[号:：\\s]*(?=[a-z_-]*\\d)[\\w-]{6}',
    '(?:厂家|厂商|制造商|生产商|供应商|供货商|联系人|业务员)\\s+\\S',
    `(?<!(?:检[测验]|认证|标准技术)[^，；]{0,8})有限公司|(?<!${laboratory})C[Oo]\\.?,?\\.? ?L(?:td|TD)`,
    '(?:[Mm]ade|[Mm]anufactured|[Pp]roduced|[Ss]upplied) by [A-Z][a-z]+ [A-Z][a-z]',
  ].join('|'),
);

/**
 * Whether a model may learn this of a product. Its name may be what gives a figure away: "底价" and "USD 2" are a lowest
 * price only together.
 */
export function isPublicFact(name: string, value: string): boolean {
  const fact = `${name}: ${value}`;
  const isPrivate = /cost|profit|commission|成本|利润|佣金/i.test(name) || withoutSupplier(fact) !== fact;
  return !isPrivate && draftSafeText(fact) !== '' && !containsPrivateKnowledge({ [name]: value });
}

/** Sentences, and within them whatever has a name of its own: "Colour: red, Supplier: Foo". */
const facts =
  /(?<=[\n。;；|]|(?<!\b(?:No|Ref|Mr|Mrs|Ms|Co|Rd|St|Tel|Fax)|^\s*\d{1,2})\.\s)|(?<=[,，、])(?=[^,，、:：\n]{1,40}[:：])|(?<=\s)(?=\p{Script=Han}{1,8}[:：])/mu;

/** Where a price ends and other words begin; Chinese often has only spaces there. */
const besidePrices =
  /(?<=[，、)）])|(?<=,)(?!\d)|(?=[(（])|(?<=[\p{L}\p{N}]\s+)(?=\p{Script=Han})(?![元块约是为])/u;
/** The same for a supplier, whose name may follow a space: "Foo Co., Ltd", "厂家 泽塔". */
const besideSignatures =
  /(?<=[，、])|(?<=(?<!C[Oo]\.?),)(?!\d)|(?<=(?<!(?:厂家|[厂造产应货]商|联系人|业务员|地址)\s*)\s)(?=\p{Script=Han})/u;
/** Beside a telephone number this is whose it is, and where they are. */
const personOrPlace =
  /联系|[总姐哥业](?!\p{Script=Han})|经理|先生|女士|小姐|[省市县镇村厂]|[路街道]\d|公司|贸易|地址|\b(?:contact(?!:)|ask|call|mrs?|ms|road|rd|street|district|city|province|zone|factory|company|trading)\b/iu;
/** "Cixi, Ningbo 315300, China" */
const namesAlone = /^(?:\s*\p{Lu}\p{Ll}+)+[\s\d]*[,.]?\s*$/u;

/** A text about a product without its maker and what was paid for it: suppliers sign theirs. */
function withoutSupplier(text: string): string {
  return text
    .split(facts)
    .filter((fact) => {
      const [, name = '', value = ''] = /^([^:：\t]{1,60})[:：\t](.*)/s.exec(fact) ?? [];
      return !leadsToSupplier(name, value);
    })
    .flatMap(withoutSignature)
    .flatMap((part) => part.split(besidePrices))
    .filter((part) => !supplierPrice.test(part) && !statedCost.test(part))
    .join('');
}

function withoutSignature(fact: string): string[] {
  if (!supplierTrace.test(fact)) return [fact];
  const parts = fact.split(besideSignatures);
  const signature = parts.findIndex((part) => supplierTrace.test(part));
  return parts.filter((part, index) => {
    const isPrivate = supplierTrace.test(part) || personOrPlace.test(part);
    return !isPrivate && !(index >= signature - 1 && namesAlone.test(part));
  });
}

/** What a model may learn of a text about a product. */
export const publicFactText = (text: string): string => draftSafeText(withoutSupplier(text));

const labelledSecret = new RegExp(
  '(?:api[_\\- ]?key|access[_\\- ]?token|password|secret|私钥|密钥|口令|密码|bearer\\s+\\S+)\\s*[:：=]?\\s*\\S|' +
    'sk-[\\w-]{12}|-----BEGIN [A-Z ]*PRIVATE KEY-----',
  'i',
);

/**
 * What AI reception may tell a model: nothing of a text that may hold a secret, else the lines without costs. It takes
 * one value at a time, since emptying one must not harm its neighbours.
 */
export function receptionSafeText(value: unknown, limit = 6000): string {
  if (typeof value !== 'string' || labelledSecret.test(value.normalize('NFKC'))) return '';
  return cutText(draftSafeText(value), limit);
}

/** For a model's eyes: no costs, no names, no more than it needs. */
export function safeText(text: string, redact: (text: string) => string): string {
  return cutText(redact(draftSafeText(text)), 1_200);
}
