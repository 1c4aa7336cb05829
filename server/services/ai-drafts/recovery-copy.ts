import { baseLanguage, lineLabel } from '../../../shared/ai-drafts/draft-language.ts';

interface RecoveryCopy {
  /** Asks what the customer needs. */
  steady: string;
  /** Proposes a next step. */
  push: string;
  /** Stands in for what nothing supports. */
  confirm: string;
}

/** Sentences that are right in every chat: they promise no term and no stock. */
const copies: Record<string, RecoveryCopy> = {
  en: {
    steady:
      'Could you confirm the specification and packaging you need, and which requirement we should prioritize?',
    push: 'Shall we start by checking the specification sheet and sample requirements, then prepare an updated quotation for your review?',
    confirm: 'Let me confirm with our factory and get back to you.',
  },
  zh: {
    steady: '请确认所需规格和包装，您最希望先明确哪项要求？',
    push: '下一步建议先核对规格书和样品要求，再准备报价供您确认，您想先看哪项？',
    confirm: '具体条件需与工厂确认。',
  },
  es: {
    steady: '¿Podría confirmar la especificación y el embalaje que necesita, y qué requisito es prioritario?',
    push: '¿Le parece si revisamos primero la ficha técnica y los requisitos de la muestra, y luego preparamos una cotización para su revisión?',
    confirm: 'Permítame confirmarlo con nuestra fábrica y le respondo.',
  },
  pt: {
    steady: 'Poderia confirmar a especificação e a embalagem de que precisa, e qual requisito é prioritário?',
    push: 'Podemos verificar primeiro a ficha técnica e os requisitos da amostra e depois preparar uma cotação para a sua análise?',
    confirm: 'Vou confirmar com a nossa fábrica e retorno em seguida.',
  },
  fr: {
    steady:
      "Pourriez-vous confirmer les spécifications et l'emballage souhaités, ainsi que l'exigence prioritaire ?",
    push: "Souhaitez-vous que nous vérifiions d'abord la fiche technique et les exigences d'échantillon, puis que nous préparions un devis pour validation ?",
    confirm: 'Je vérifie auprès de notre usine et je reviens vers vous.',
  },
  de: {
    steady:
      'Könnten Sie uns die gewünschte Spezifikation und Verpackung bestätigen, und welche Anforderung am wichtigsten ist?',
    push: 'Sollen wir zuerst das Datenblatt und die Anforderungen an das Muster prüfen und danach ein Angebot zu Ihrer Durchsicht vorbereiten?',
    confirm: 'Ich kläre das mit unserem Werk und melde mich bei Ihnen.',
  },
  ru: {
    steady: 'Подтвердите, пожалуйста, нужную спецификацию и упаковку. Какое требование для вас важнее всего?',
    push: 'Давайте сначала сверим спецификацию и требования к образцу, а затем подготовим предложение для вашего рассмотрения?',
    confirm: 'Я уточню это на нашем заводе и вернусь к вам с ответом.',
  },
  ar: {
    steady: 'هل يمكنكم تأكيد المواصفات والتغليف المطلوبين، وأي متطلب هو الأهم بالنسبة لكم؟',
    push: 'هل نبدأ بمراجعة ورقة المواصفات ومتطلبات العينة، ثم نُعدّ عرض سعر لمراجعتكم؟',
    confirm: 'سأتأكد من ذلك مع المصنع وأعود إليكم.',
  },
  it: {
    steady: "Potrebbe confermare le specifiche e l'imballaggio necessari, e quale requisito ha la priorità?",
    push: 'Possiamo prima verificare la scheda tecnica e i requisiti del campione, poi preparare un preventivo per la Sua valutazione?',
    confirm: 'Verifico con la nostra fabbrica e Le faccio sapere.',
  },
  tr: {
    steady: 'İhtiyacınız olan teknik özellikleri ve ambalajı onaylar mısınız? Hangi gereklilik önceliklidir?',
    push: 'Önce teknik föyü ve numune gerekliliklerini kontrol edip ardından incelemeniz için bir teklif hazırlayalım mı?',
    confirm: 'Fabrikamızla teyit edip size döneceğim.',
  },
  ja: {
    steady: 'ご希望の仕様と梱包をご確認いただけますか。どのご要件を優先すべきでしょうか。',
    push: 'まず仕様書とサンプルのご要件を確認し、その後お見積りをご用意してもよろしいでしょうか。',
    confirm: '工場に確認のうえ、改めてご連絡いたします。',
  },
  ko: {
    steady: '필요하신 사양과 포장을 확인해 주시겠습니까? 어떤 요건을 우선해야 할까요?',
    push: '먼저 사양서와 샘플 요건을 확인한 뒤 검토하실 견적서를 준비해도 될까요?',
    confirm: '공장에 확인한 후 다시 연락드리겠습니다.',
  },
  vi: {
    steady: 'Anh/chị vui lòng xác nhận quy cách và cách đóng gói cần thiết, và yêu cầu nào cần ưu tiên?',
    push: 'Chúng ta kiểm tra bảng thông số và yêu cầu về mẫu trước, sau đó tôi chuẩn bị báo giá để anh/chị xem nhé?',
    confirm: 'Tôi sẽ xác nhận với nhà máy và phản hồi lại anh/chị.',
  },
  th: {
    steady: 'ช่วยยืนยันสเปกและบรรจุภัณฑ์ที่ต้องการ และข้อกำหนดใดที่ควรให้ความสำคัญก่อนได้ไหม',
    push: 'เราเริ่มจากตรวจสอบเอกสารสเปกและข้อกำหนดของตัวอย่างก่อน แล้วจึงเตรียมใบเสนอราคาให้พิจารณาดีไหม',
    confirm: 'ขอยืนยันกับทางโรงงานก่อนแล้วจะแจ้งกลับ',
  },
};

const greetings: Record<string, string> = {
  en: 'Hello',
  zh: '您好',
  es: 'Hola',
  pt: 'Olá',
  fr: 'Bonjour',
  de: 'Guten Tag',
  ru: 'Здравствуйте',
  ar: 'مرحباً',
  it: 'Buongiorno',
  tr: 'Merhaba',
  ja: 'こんにちは',
  ko: '안녕하세요',
  vi: 'Xin chào',
  th: 'สวัสดี',
};

export function localCopy(language: string): RecoveryCopy {
  return copies[baseLanguage(language)] ?? (copies.en as RecoveryCopy);
}

const separator = '\\s*[，,:：、]\\s*';
const firstAddress = new RegExp(`^\\s*(?:客户|Customer(?!\\s*\\p{L}))(?:[您你]好)?(?:${separator})?`, 'iu');
const laterAddress = new RegExp(`(?<=^\\s*)客户${separator}`, 'u');

/** "Hi 客户," and "Thank you, 客户." */
const placeholder = /(?:\s*[,，])?\s*客户/gu;

/** A line with Chinese characters counts as Chinese: for one word of it, the customer would get nothing of the draft. */
function withoutPlaceholder(line: string): string {
  const isForeign = !/\p{Script=Han}/u.test(line.replaceAll('客户', ''));
  return isForeign ? line.replace(/^\s*Dear\s+(?=客户)/i, 'Hello').replace(placeholder, '') : line;
}

/** The model knows the customer as "客户" only: no letter may begin with that. */
export function naturalDraftGreeting(text: string, language: string): string {
  const lines = text.split('\n').map((line, index) => {
    const { label, language: named = language } = lineLabel(line);
    const isFirst = label ? named === 'en' : index === 0;
    const greeted = line
      .slice(label.length)
      .replace(isFirst ? firstAddress : laterAddress, greetingIn(named));
    return label + withoutPlaceholder(greeted);
  });
  return lines.join('\n');
}

function greetingIn(language: string): string {
  const base = baseLanguage(language);
  return `${greetings[base] ?? greetings.en}${base === 'zh' ? '，' : ', '}`;
}
