import type PDFKit from 'pdfkit';
import { documentDisplayText } from '../../../../shared/documents/display-text.ts';
import type { Face, Fonts } from './fonts.ts';
import { inPrintedOrder, mirrored, readingLevels, readingMark, withLatinPhrases } from './reading-order.ts';

// Sets all text of a document. The PDF writer would wrap by blanks alone, which Chinese has none of, and knows one face
// at a time, so it only ever draws runs of one face here.

export const bodySize = 8.5;

interface Glyphs {
  value: string;
  font: Face;
  width: number;
}
interface Run extends Glyphs {
  /** Odd where it is read from right to left. */
  level: number;
}
export type TextLine = Run[];

export interface TextStyle {
  size?: number;
  align?: 'left' | 'right';
  color?: string;
  isBold?: boolean;
}

const chineseGrapheme =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}，。；：、（）]/u;
/** Article codes and numbers stay whole, wherever the language would break a line. */
const codeOrNumber =
  /\p{Script=Latin}[\p{Script=Latin}\d]*(?:[-/][\p{Script=Latin}\d]+)+|[+-]?\d[\d,]*(?:\.\d+)?[%+]?/gu;
const lineBreak = /[\n\r\u2028\u2029]/;
/** No face draws these, so each would be an empty box. A letter stays one: it shows that something is missing. */
const control = /(?![\n\r])\p{Cc}/gu;
/** Say how the sign before them looks, or draw a key around it. */
const variation = /[\uFE00-\uFE0F\u20E3]/g;
/** What Word puts before the lines of a list. Within a line they are signs of its own, such as "±". */
const bullet = /(?<=^[^\S\n]*)\p{Co}/gmu;
/** Not a box to tick: an empty box will do for that. */
const pictograph = /(?![☐☒])[\p{Extended_Pictographic}\p{So}]/u;
/** Neither begins a line without what it closes, nor ends one without what it opens. */
const closing = /^[\p{Pe}\p{Pf}\p{Terminal_Punctuation}]$/u;
const opening = /^[\p{Ps}\p{Pi}]$/u;

/** Of the Latin face. The Chinese one has another, but both stand on one baseline. */
const ASCENT = 1.069;
const MEASURED_SIZE = 1000;

export class TextSetter {
  readonly #document: PDFKit.PDFDocument;
  readonly #lineHeight: number;
  readonly #graphemes: Intl.Segmenter;
  readonly #words: Intl.Segmenter;
  readonly #faces: Face[];
  /** At size 1. Measuring takes hundreds of times as long as looking up. */
  readonly #known = new Map<string, Glyphs>();

  /** A line is `lineHeight` times as high as its letters. */
  constructor(document: PDFKit.PDFDocument, fonts: Fonts, language: string, lineHeight = 1.5) {
    this.#document = document;
    this.#lineHeight = lineHeight;
    this.#faces = Object.keys(fonts) as Face[];
    for (const face of this.#faces) {
      document.registerFont(face, fonts[face]);
      // Told with each text, the writer would shape every word anew; told here, it keeps those that it has shaped.
      const font = this.#opened(face);
      const layout = font.layout.bind(font);
      font.layout = (text) => layout(text, featuresOf(face));
    }
    this.#graphemes = new Intl.Segmenter(language, { granularity: 'grapheme' });
    this.#words = new Intl.Segmenter(language, { granularity: 'word' });
  }

  /** From one line to the next. */
  lineStep(size = bodySize): number {
    return size * this.#lineHeight;
  }

  /** The face that the writing asks for, unless only another one can draw it. */
  font(grapheme: string): Face {
    const usual: Face = chineseGrapheme.test(grapheme) ? 'chinese' : 'latin';
    return [usual, ...this.#faces].find((face) => this.#draws(face, grapheme)) ?? usual;
  }

  lines(value: string, width: number, size = bodySize): TextLine[] {
    const text = displayed(value);
    const levels = readingLevels(text);
    let place = 0;
    let line: TextLine = [];
    let used = 0;
    const lines = [line];
    const startLine = () => {
      line = [];
      used = 0;
      lines.push(line);
    };
    /** A blank that no longer fits only ends its line, so that a text never ends with an empty one. */
    let isFull = false;
    for (const token of this.#tokens(text)) {
      const set = this.#set(token, size, levels?.subarray(place));
      place += token.length;
      const tokenWidth = set.reduce((sum, grapheme) => sum + grapheme.width, 0);
      const isWord = !lineBreak.test(token) && token.trim() !== '';
      if (isWord && tokenWidth <= width && line.length > 0 && used + tokenWidth > width) isFull = true;
      for (const grapheme of set) {
        if (lineBreak.test(grapheme.value)) {
          startLine();
          isFull = false;
          continue;
        }
        const isBlank = grapheme.value.trim() === '';
        if (line.length > 0 && used + grapheme.width > width) isFull = true;
        if (isFull && isBlank) continue;
        if (isFull) startLine();
        isFull = false;
        if (isBlank && line.length === 0) continue;
        const last = line.at(-1);
        if (last && isOneRun(last, grapheme)) {
          last.value += grapheme.value;
          last.width += grapheme.width;
        } else {
          line.push(grapheme);
        }
        used += grapheme.width;
      }
    }
    return levels ? lines.map((logical) => inPrintedOrder(logical)) : lines;
  }

  /** Draws what `lines` made of a text, or a part of it. */
  draw(lines: readonly TextLine[], x: number, top: number, width: number, style: TextStyle = {}): number {
    const { size = bodySize, align = 'left', color = '#11243A', isBold = false } = style;
    const document = this.#document;
    document.fontSize(size).fillColor(color);
    // The faces come in one weight: an outline in the same colour makes them bold.
    if (isBold) document.lineWidth(0.028 * size).strokeColor(color);
    for (const [index, line] of lines.entries()) {
      const baseline = top + index * this.lineStep(size) + ASCENT * size;
      let start = align === 'right' ? x + Math.max(0, width - lineWidth(line)) : x;
      for (const run of line) {
        const options = {
          lineBreak: false,
          baseline: 'alphabetic',
          fill: true,
          stroke: isBold,
        } as const;
        document.font(run.font).text(run.value, start, baseline, options);
        start += run.width;
      }
    }
    return lines.length * this.lineStep(size);
  }

  /** Wraps, draws, and tells the height. */
  text(value: string, x: number, top: number, width: number, style: TextStyle = {}): number {
    return this.draw(this.lines(value, width, style.size), x, top, width, style);
  }

  height(value: string, width: number, size = bodySize): number {
    return this.lines(value, width, size).length * this.lineStep(size);
  }

  width(value: string, size = bodySize): number {
    return lineWidth(this.#set(displayed(value), size));
  }

  /** Of a column that wraps none of the texts. */
  measured(texts: readonly string[], least: number): number {
    return Math.max(least, ...texts.map((text) => this.width(text) + 8));
  }

  #tokens(text: string): string[] {
    const tokens: string[] = [];
    const add = (token: string) => {
      const last = tokens.at(-1) ?? '';
      if (opening.test(last) || (closing.test(token) && last.trim())) tokens.push(tokens.pop() + token);
      else tokens.push(token);
    };
    const addWords = (between: string) => {
      for (const { segment } of this.#words.segment(between)) add(segment);
    };
    let end = 0;
    for (const match of text.matchAll(codeOrNumber)) {
      addWords(text.slice(end, match.index));
      add(match[0]);
      end = match.index + match[0].length;
    }
    addWords(text.slice(end));
    return tokens;
  }

  #set(text: string, size: number, levels?: Uint8Array): Run[] {
    const letters = Array.from(this.#graphemes.segment(text), ({ segment, index }) => {
      const { value, font, width } = this.#measure(segment);
      return { value, font, width: width * size, level: levels?.[index] ?? 0 };
    });
    // Most writings join letters or change them beside others: together they are as wide as they make their word.
    for (let start = 0, end = 0; start < letters.length; start = end) {
      const { font } = letters[start] as Run;
      while (letters[end]?.font === font) end += 1;
      if (font === 'latin' || font === 'chinese' || end - start === 1) continue;
      const word = letters.slice(start, end);
      const { width } = this.#measure(word.map(({ value }) => value).join(''));
      const share = (width * size) / (lineWidth(word) || 1);
      for (const letter of word) letter.width *= share;
    }
    return letters.map((letter) =>
      letter.level % 2 === 1 ? { ...letter, value: mirrored(letter.value) } : letter,
    );
  }

  #measure(text: string): Glyphs {
    let known = this.#known.get(text);
    if (!known) {
      const font = this.font(text);
      let value = readingMark.test(text) ? '' : text;
      // A blank in its place, or 2000➜3000 would be one number.
      if (pictograph.test(text) && !this.#draws(font, text)) value = ' ';
      const document = this.#document.font(font).fontSize(MEASURED_SIZE);
      known = { value, font, width: document.widthOfString(value) / MEASURED_SIZE };
      this.#known.set(text, known);
    }
    return known;
  }

  #draws(face: Face, grapheme: string): boolean {
    const font = this.#opened(face);
    return [...grapheme].every((character) => font.hasGlyphForCodePoint(character.codePointAt(0) ?? 0));
  }

  /** The writer keeps it to itself. */
  #opened(face: Face): OpenedFont {
    return (this.#document.font(face) as unknown as { _font: { font: OpenedFont } })._font.font;
  }
}

interface OpenedFont {
  hasGlyphForCodePoint(point: number): boolean;
  layout(text: string, features?: Record<string, boolean>): unknown;
}

function featuresOf(font: Face): Record<string, boolean> {
  // With these the width of a word would not be the sum of its letters.
  const features: Record<string, boolean> = { kern: false, liga: false, calt: false };
  // This would draw "ẹ" as an e with a dot, and whoever copies the text would get "ẹ" for every e.
  if (font === 'latin') features.ccmp = false;
  // The writer takes every syllable for the first of a word, which tears the line above the letters.
  if (font === 'bengali') features.init = false;
  return features;
}

/** Usual in specifications, and in none of the faces: what is drawn in the place of each. */
const drawnSigns = new Map(
  Object.entries({
    Ø: '⌀',
    // The last one is Word's own.
    '×': '⨯✕✖✗✘❌\uF0FB',
    '·': '∙⋅',
    '•': '⦁',
    '*': '∗',
    '°': '∘',
    '~': '∼∿',
    '≤': '⩽',
    '≥': '⩾',
    '⊥': '⟂',
    '∠': '∡',
    '→': '⟶',
  }).flatMap(([drawn, signs]) => Array.from(signs, (sign) => [sign, drawn] as const)),
);
/** Also the letters of formulas, which are other letters than those of words. */
const missingSign = new RegExp(`[${[...drawnSigns.keys()].join('')}\\u{1D400}-\\u{1D7FF}]`, 'gu');

const displayed = (text: string) =>
  withLatinPhrases(
    documentDisplayText(text)
      .replace(control, ' ')
      .replace(variation, '')
      // A Turkish İ that was made small has two dots.
      .replaceAll('i\u0307', 'i')
      .replace(missingSign, (sign) => drawnSigns.get(sign) ?? sign.normalize('NFKC'))
      .replace(bullet, ' '),
  );

const lineWidth = (line: TextLine) => line.reduce((sum, run) => sum + run.width, 0);

/**
 * The writer turns Arabic and Hebrew around by itself, whole runs of them. What is read otherwise than its face is
 * written, such as a bracket among Arabic words, stands alone.
 */
function isOneRun(last: Run, next: Run): boolean {
  if (last.font !== next.font || last.level !== next.level) return false;
  if (next.level > 0 && !next.value.trim()) return false;
  const isTurned = next.font === 'arabic' || next.font === 'hebrew';
  return isTurned === (next.level % 2 === 1);
}
