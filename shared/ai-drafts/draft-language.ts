import { languages } from '../translation/languages.ts';
import type { DraftPreference } from './draft.ts';

/** What a line may begin with, before a colon, and the language that it names. */
const labels: Record<string, string> = {
  ...Object.fromEntries(languages.map(({ code }) => [code.toLowerCase(), code.toLowerCase()])),
  english: 'en',
  英文: 'en',
  英语: 'en',
  cn: 'zh',
  中文: 'zh',
  中文对照: 'zh',
};

const englishWords = new Set(
  (
    'the with our your would could shall should please let confirm factory specification sample packaging ' +
    'requirements conditions next need which what and for can you we to is are'
  ).split(' '),
);

interface DraftParts {
  /** For the customer; without a label. */
  customer: string;
  /** For the user's own eyes. */
  chinese: string;
}

/** "zh-CN" is "zh". */
export function baseLanguage(language: string): string {
  return language.toLowerCase().replace(/-.*/s, '');
}

/** The language that a line names before its first colon, and the line up to where its text begins. */
export function lineLabel(line: string): { label: string; language: string | undefined } {
  const [label = '', name = ''] = /^([^:：]*)[:：]\s*/.exec(line) ?? [];
  const key = name.trim().toLowerCase();
  const language = Object.hasOwn(labels, key) ? labels[key] : undefined;
  return { label: language ? label : '', language };
}

/** Tells what the customer reads from its Chinese counterpart. A line in a third language is dropped. */
export function draftLanguageParts(
  text: string,
  { language }: Pick<DraftPreference, 'language'>,
): DraftParts {
  const target = baseLanguage(language);
  const parts = { customer: [] as string[], chinese: [] as string[] };
  let section = target;
  for (const line of text.trim().split(/\r?\n/)) {
    const { label, language: named = section } = lineLabel(line);
    section = named;
    const value = line.slice(label.length);
    if (!value.trim()) continue;
    if (isChinese(value, section, target)) parts.chinese.push(value);
    else if (section === target && !(target !== 'en' && isPlainEnglish(value))) parts.customer.push(value);
  }
  return { customer: parts.customer.join('\n').trim(), chinese: parts.chinese.join('\n').trim() };
}

function isChinese(value: string, section: string, target: string): boolean {
  if (target === 'zh') return false;
  const hasHanOnly = /\p{Script=Han}/u.test(value) && !/[\u3040-\u30ff]/.test(value);
  return section === 'zh' || (hasHanOnly && target !== 'ja');
}

function isPlainEnglish(value: string): boolean {
  const words = value.toLowerCase().match(/[a-z]+/g) ?? [];
  return words.length >= 4 && words.filter((word) => englishWords.has(word)).length >= 3;
}

/** The text in the layout that the user wants; empty if it holds nothing for the customer. */
export function normalizedDraftLanguage(text: string, preference: DraftPreference): string {
  const { customer, chinese } = draftLanguageParts(text, preference);
  return customer && chinese ? bilingualText(customer, chinese, preference) : customer;
}

/** With the Chinese counterpart below, if the user wants one and the customer doesn't read Chinese anyway. */
export function bilingualText(
  customer: string,
  chinese: string,
  { language, bilingual }: DraftPreference,
): string {
  const target = baseLanguage(language);
  return bilingual && target !== 'zh' ? `${target.toUpperCase()}: ${customer}\nZH: ${chinese}` : customer;
}
