// What the speech model gets wrong in business calls, and how it is helped.

/** Makes the model write Simplified characters. */
export const SIMPLIFIED_ZH_PROMPT = '以下是普通话的句子。';
// Whole sentences, since a list of terms would come back as text. They hold no amounts, which might come back too.
const BUSINESS_PROMPT_ZH =
  '以下是普通话的句子。我们报 FOB 深圳价。FOB 深圳。MOQ 是多少？HS 编码。' +
  '二十尺柜、四十尺高柜、交货期、单价、样品、定金、尾款。';
const BUSINESS_PROMPT_EN =
  'Business call about quotations. We quote FOB Shenzhen. FOB Shenzhen. What is your MOQ? ' +
  'HS code. 20 foot container, 40 foot HQ, lead time, unit price, sample, deposit, balance.';

/** Frequent in business talk, and written otherwise in Simplified Chinese. */
const TRADITIONAL_ZH_CHARS =
  '這個們妳與麼說請問題幫謝時間為對於後來價錢產張開關係應該讓給過還沒樣幾華語費運單據發貨艙櫃裝訂數詢確認聯絡電話郵遞總額稅' +
  '銀轉帳賬戶條規標準備齊檢測質優廠隻圓幣萬億噸體積寬長顏範圍庫統報圖檔資訊軟網設鍵盤顯螢續週裡傳閱覽簽約顧專從級頁號碼稱貼塊';

const SPEECHLESS = /^(\[[^\]]{0,40}\]|\([^)]{0,40}\)|（[^）]{0,40}）)$/;
/** One word, six times or more: what the model makes of noise. */
const RUNAWAY = /^([\p{L}\p{N}][\p{L}\p{N}'’-]{0,11})(?:[\s,，.。!！?？…、-]+\1){5,}[\s.。!！?？…、-]*$/iu;

/** A prompt in the language of the call, or "". In another language it would pull the text over. */
export function promptForLanguage(language: string): string {
  if (isChinese(language)) return SIMPLIFIED_ZH_PROMPT + BUSINESS_PROMPT_ZH;
  return isEnglish(language) ? BUSINESS_PROMPT_EN : '';
}

/** Chinese and English are told apart by the text, since the model takes one for the other in short pieces. */
export function refineLanguage(reported: string, text: string): string {
  const language = reported.toLowerCase();
  const han = text.match(/\p{Script=Han}/gu)?.length ?? 0;
  const words = text.match(/[A-Za-z][A-Za-z'’-]*/g)?.length ?? 0;
  const isOther = /[\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]/u.test(text);
  if (isEnglish(language) && !isOther && han >= 2 && han >= words) return 'zh';
  if (isChinese(language) && han === 0 && words >= 3) return 'en';
  return language;
}

export function needsSimplifiedZh(text: string, language: string): boolean {
  return isChinese(language) && [...text].some((character) => TRADITIONAL_ZH_CHARS.includes(character));
}

/** The text on one line, or "" where nobody spoke. */
export function cleanTranscript(text: string): string {
  const line = text.replace(/\s+/g, ' ').trim();
  return SPEECHLESS.test(line) || RUNAWAY.test(line) ? '' : line;
}

function isChinese(language: string): boolean {
  return /^(zh|chinese|zh-.*)$/i.test(language);
}

function isEnglish(language: string): boolean {
  return /^(en|english|en-.*)$/i.test(language);
}
