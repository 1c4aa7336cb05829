import type { Message } from '../../../../shared/types.ts';
import { englishWord } from '../../commercial-claims/trade-words/patterns.ts';

// What the program says to customers in its own words, and what it reads out of theirs without a model.

type LanguageTable<Value> = Partial<Record<string, Value>> & { en: Value };

/** The language's own entry, else the English one. */
export function inLanguage<Value>(table: LanguageTable<Value>, language: string): Value {
  return (Object.hasOwn(table, language) && table[language]) || table.en;
}

const acknowledgements: LanguageTable<string> = {
  'zh-CN': '已记下您的需求，这部分需要业务员进一步核实后确认。',
  en: 'I have noted your request. Our sales team needs to review this before confirming.',
  es: 'He anotado su solicitud. Nuestro equipo de ventas debe revisarla antes de confirmarla.',
  pt: 'Registrei seu pedido. Nossa equipe comercial precisa verificar antes de confirmar.',
  fr: 'Votre demande est notée. Notre équipe commerciale doit la vérifier avant confirmation.',
  de: 'Ich habe Ihre Anfrage aufgenommen. Unser Vertrieb muss dies vor einer Bestätigung prüfen.',
  ru: 'Ваш запрос записан. Нашему отделу продаж нужно проверить детали перед подтверждением.',
  ar: 'تم تسجيل طلبك. يحتاج فريق المبيعات إلى مراجعة التفاصيل قبل التأكيد.',
  ja: 'ご要望を記録しました。確認には担当者による確認が必要です。',
  ko: '요청을 기록했습니다. 확정 전에 담당자의 확인이 필요합니다.',
};

const attachmentNotices: LanguageTable<string> = {
  'zh-CN': '目前没有可发送的 PDF 或附件，已记录，请业务员进一步提供。',
  en: 'The requested PDF or attachment is not available. Our sales team will need to provide it.',
  es: 'El PDF o archivo solicitado no está disponible. Nuestro equipo de ventas debe proporcionarlo.',
  pt: 'O PDF ou arquivo solicitado não está disponível. Nossa equipe comercial precisa fornecê-lo.',
  fr: 'Le PDF ou fichier demandé est indisponible. Notre équipe commerciale devra le fournir.',
  de: 'Die gewünschte PDF oder Datei ist nicht verfügbar. Unser Vertrieb muss sie bereitstellen.',
  ru: 'Запрошенный PDF или файл недоступен. Его должен предоставить отдел продаж.',
  ar: 'ملف PDF أو المرفق المطلوب غير متاح. يجب أن يوفره فريق المبيعات.',
  ja: 'ご希望のPDF・添付ファイルは現在ありません。担当者による提供が必要です。',
  ko: '요청하신 PDF 또는 첨부파일은 현재 없습니다. 담당자의 제공이 필요합니다.',
};

/** Promises nothing, so it can go out in place of any reply that is in doubt. */
export function receptionAcknowledgement(language: string, isTest = false): string {
  return `${isTest ? '[TEST] ' : ''}${inLanguage(acknowledgements, language)}`;
}

export function receptionAttachmentNotice(language: string): string {
  return inLanguage(attachmentNotices, language);
}

/** A reply to somebody who wants a file that there is none of. One that speaks of files already stays as it is. */
export function withAttachmentNotice(reply: string, language: string): string {
  if (/pdf|附件|添付|첨부/i.test(reply)) return reply;
  return `${reply}\n\n${receptionAttachmentNotice(language)}`;
}

const personNeeded = new RegExp(
  [
    'refund|complaint|bank\\s*(?:account|details)|payment\\s*(?:account|change)|lawsuit',
    '退款|投诉|收款账户|更换.*账户',
    'reembolso|reclamaci[oó]n|reclama[cç][aã]o|cuenta\\s+bancaria|conta\\s+banc[aá]ria',
    'remboursement|r[eé]clamation|compte\\s+bancaire',
    'Rückerstattung|Erstattung|Beschwerde|Bankverbindung',
    'возврат|жалоб|банковск',
    'استرداد|شكوى|حساب.{0,12}بنكي',
    '返金|苦情|銀行口座',
    '환불|불만|은행.?계좌',
  ].join('|'),
  'iu',
);

/** Money that goes back or elsewhere, and anger: no model answers that. */
export function requiresReceptionHuman(text: string): boolean {
  return personNeeded.test(text.normalize('NFC'));
}

const attachmentWanted = new RegExp(
  [
    englishWord('pdf'),
    '(?:发送|发|提供|要|需要|索取).{0,15}(?:附件|电子图册)',
    '(?:send|provide|attach|need|want).{0,35}(?:(?:brochure|catalog|catalogue)\\s+file|attachment)',
    '(?:enviar|envoyer|senden|отправ).{0,30}(?:pdf|fichier|archivo|Datei)',
  ].join('|'),
  'iu',
);

/** Whether one of the messages asks for a file. Only texts ask: a file that the customer sends is named, too. */
export function asksForAttachment(messages: readonly Pick<Message, 'messageType' | 'body'>[]): boolean {
  return messages.some(({ messageType, body }) => messageType === 'text' && attachmentWanted.test(body));
}
