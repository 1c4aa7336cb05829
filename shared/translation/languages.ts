interface Language {
  value: string;
  label: string;
  code: string;
}

/** The languages that messages are translated into and answered in. */
export const languages = [
  { value: 'en', label: '英语', code: 'EN' },
  { value: 'es', label: '西班牙语', code: 'ES' },
  { value: 'pt', label: '葡萄牙语', code: 'PT' },
  { value: 'fr', label: '法语', code: 'FR' },
  { value: 'de', label: '德语', code: 'DE' },
  { value: 'ru', label: '俄语', code: 'RU' },
  { value: 'ar', label: '阿拉伯语', code: 'AR' },
  { value: 'it', label: '意大利语', code: 'IT' },
  { value: 'tr', label: '土耳其语', code: 'TR' },
  { value: 'ja', label: '日语', code: 'JA' },
  { value: 'ko', label: '韩语', code: 'KO' },
  { value: 'vi', label: '越南语', code: 'VI' },
  { value: 'th', label: '泰语', code: 'TH' },
  { value: 'zh-CN', label: '中文（简体）', code: 'ZH' },
] as const satisfies readonly Language[];
export type AnswerLanguage = (typeof languages)[number]['value'];

/** How a language is shown. A variant that the list lacks, such as "en-GB" or "zh_TW", shows as its language. */
export function languageDisplay(value: string): Language {
  const tag = value.toLowerCase().replaceAll('_', '-');
  return (
    languages.find((language) => language.value.toLowerCase() === tag) ??
    languages.find((language) => language.value.split('-')[0] === tag.split('-')[0]) ?? {
      value,
      label: '其他语言',
      code: value.toUpperCase(),
    }
  );
}

/** The language in which somebody who writes in this one can be answered, if there is one. */
export function answerLanguage(written: string | null): AnswerLanguage | undefined {
  const { value } = languageDisplay(written ?? '');
  return languages.find((known) => known.value === value)?.value;
}
