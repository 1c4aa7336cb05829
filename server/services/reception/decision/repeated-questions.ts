import { sentencesOf } from '../../../../shared/sentences.ts';
import type { Message } from '../../../../shared/types.ts';
import { englishWord, saying } from '../../commercial-claims/trade-words/patterns.ts';
import { inLanguage } from './customer-texts.ts';

/** Nobody is asked again for what they have just said. */

const fields = ['product', 'quantity', 'destination', 'packaging'] as const;

type KnownReceptionRequirements = Record<(typeof fields)[number], boolean>;

const pattern = (...parts: string[]) => new RegExp(parts.join('|'), 'iu');

const country = pattern(
  englishWord(
    'Germany|France|Spain|Portugal|Brazil|Mexico|Canada|Australia|Japan|Korea|China|India|Italy|USA|United States|United Kingdom|UK',
  ),
  '德国|法国|西班牙|巴西|墨西哥|加拿大|澳大利亚|日本|韩国|中国|印度|美国|英国|意大利',
);
const packagingChoice = pattern(
  englishWord('(?:plain|standard|custom|gift|white|brown)\\s+(?:cartons?|boxes|packaging)'),
  '普通纸箱|白盒|礼盒|标准包装|简装',
);
const undecided = /not sure|undecided|not decided|还没确定|未定/i;

/** `confirmed` is what a person has written down of the customer's requirements. */
export function knownReceptionRequirements(
  messages: readonly Pick<Message, 'direction' | 'messageType' | 'body'>[],
  product: boolean,
  quantity: boolean,
  confirmed: Readonly<Record<string, string>>,
): KnownReceptionRequirements {
  const known = { product, quantity, destination: Boolean(confirmed.location), packaging: false };
  for (const { direction, messageType, body } of messages) {
    if (direction !== 'inbound' || messageType !== 'text') continue;
    const isQuestion = /[?？]/.test(body);
    if (!isQuestion && country.test(body)) known.destination = true;
    if (!isQuestion && packagingChoice.test(body)) known.packaging = true;
    if (!undecided.test(body)) continue;
    if (/destination|目的地/i.test(body)) known.destination = false;
    if (/packaging|packing|包装/i.test(body)) known.packaging = false;
  }
  return known;
}

const asksFor: Record<keyof KnownReceptionRequirements, RegExp> = {
  product: saying('whichProduct'),
  quantity: saying('howMany'),
  destination: saying('whichCountry'),
  packaging: saying('whichPackaging'),
};
const finer = saying('finer');

function repeats(question: string, known: KnownReceptionRequirements): boolean {
  return fields.some(
    (field) =>
      known[field] &&
      asksFor[field].test(question) &&
      !((field === 'destination' || field === 'quantity') && finer.test(question)),
  );
}

/** In the order of the fields, the last one for when all is known. */
const questions = {
  en: [
    'Which product model do you need?',
    'What quantity do you need?',
    'What is the destination country?',
    'What packaging do you need?',
    'Are there any other requirements?',
  ],
  'zh-CN': [
    '您需要哪个产品型号？',
    '您需要多少数量？',
    '目的地是哪个国家？',
    '您需要什么包装？',
    '还有其他需要补充的要求吗？',
  ],
  es: [
    '¿Qué modelo necesita?',
    '¿Qué cantidad necesita?',
    '¿Cuál es el país de destino?',
    '¿Qué embalaje necesita?',
    '¿Tiene algún otro requisito?',
  ],
  pt: [
    'Qual modelo você precisa?',
    'Qual quantidade você precisa?',
    'Qual é o país de destino?',
    'Qual embalagem você precisa?',
    'Há outros requisitos?',
  ],
  fr: [
    'Quel modèle souhaitez-vous ?',
    'Quelle quantité souhaitez-vous ?',
    'Quel est le pays de destination ?',
    'Quel emballage souhaitez-vous ?',
    'Avez-vous d’autres exigences ?',
  ],
  de: [
    'Welches Modell benötigen Sie?',
    'Welche Menge benötigen Sie?',
    'Welches ist das Zielland?',
    'Welche Verpackung benötigen Sie?',
    'Gibt es weitere Anforderungen?',
  ],
  ru: [
    'Какая модель вам нужна?',
    'Какое количество вам нужно?',
    'Какая страна назначения?',
    'Какая упаковка вам нужна?',
    'Есть ли другие требования?',
  ],
  ar: [
    'ما الطراز المطلوب؟',
    'ما الكمية المطلوبة؟',
    'ما بلد الوجهة؟',
    'ما نوع التغليف المطلوب؟',
    'هل توجد متطلبات أخرى؟',
  ],
  ja: [
    'ご希望の製品型番は何ですか？',
    'ご希望の数量はどれくらいですか？',
    '配送先の国はどこですか？',
    'ご希望の梱包は何ですか？',
    'ほかにご要望はありますか？',
  ],
  ko: [
    '원하시는 제품 모델은 무엇인가요?',
    '필요한 수량은 얼마인가요?',
    '목적지 국가는 어디인가요?',
    '원하시는 포장은 무엇인가요?',
    '추가 요구 사항이 있나요?',
  ],
};

/** The first question that repeats makes room for one that is still open; the others fall away. */
export function avoidRepeatedReceptionQuestion(
  reply: string,
  known: KnownReceptionRequirements,
  language: string,
): { reply: string; changed: boolean } {
  const open = fields.findIndex((field) => !known[field]);
  let changed = false;
  const rewritten = sentencesOf(reply).map((sentence) => {
    if (!/[?？؟]\s*$/.test(sentence) || !repeats(sentence, known)) return sentence;
    const replacement = changed ? '' : `${inLanguage<string[]>(questions, language).at(open)} `;
    changed = true;
    return replacement;
  });
  return { reply: rewritten.join('').trim(), changed };
}
