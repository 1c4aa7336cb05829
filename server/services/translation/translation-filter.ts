const fileEnding = '\\.(?:docx|xlsx|pdf|pptx|zip|rar|csv|txt|jpe?g|png)';
const link = /^(?:https?:\/\/|www\.)\S+$/i;
const fileName = new RegExp(`^(?:[^\\s/\\\\]+${fileEnding}|"[^"\\r\\n]+${fileEnding}")$`, 'i');
/** Some pictures, such as "ℹ", are letters too. */
const letter = /[\p{Letter}--\p{Emoji}]/v;

/** Whether a text says something in some language: a link, a file's name, numbers and pictures alone do not. */
export function isTranslatable(text: string): boolean {
  const content = text.trim();
  return letter.test(content) && !link.test(content) && !fileName.test(content);
}

/** Variants of one language, such as "zh" and "zh-CN", need no translation. */
export function sameLanguage(one: string, other: string): boolean {
  return mainLanguage(one) === mainLanguage(other);
}

const mainLanguage = (value: string) => value.split('-')[0]?.toLowerCase();
