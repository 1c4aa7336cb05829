import type PDFKit from 'pdfkit';
import { documentDisplayText } from '../../../../shared/documents/display-text.ts';

// Sets all text of a document. The PDF writer would wrap by blanks alone, which Chinese has none of, and knows one face
// at a time, so it only ever draws runs of one face here.

export const bodySize = 8.5;
/** From one line to the next, for every size. */
export const lineStep = (size: number) => size * 1.5;

/** The Chinese face lacks Korean: a document that holds any brings a face for it. */
export interface Fonts {
  latin: Buffer;
  chinese: Buffer;
  korean?: Buffer;
}
type Face = keyof Fonts;

interface Run {
  value: string;
  font: Face;
  width: number;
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
const variationSelector = /[\uFE00-\uFE0F]/g;
const pictograph = /\p{Extended_Pictographic}|\p{Regional_Indicator}/u;

/** Without these the width of a word is not the sum of its letters. The writer's types know features as a list only. */
const features = {
  kern: false,
  liga: false,
  clig: false,
  calt: false,
} as unknown as PDFKit.Mixins.OpenTypeFeatures[];
/** Of the Latin face. The Chinese one has another, but both stand on one baseline. */
const ASCENT = 1.069;
const MEASURED_SIZE = 1000;

export class TextSetter {
  readonly #document: PDFKit.PDFDocument;
  readonly #graphemes: Intl.Segmenter;
  readonly #words: Intl.Segmenter;
  readonly #faces: Face[];
  /** At size 1. Measuring takes hundreds of times as long as looking up. */
  readonly #known = new Map<string, Run>();

  constructor(document: PDFKit.PDFDocument, fonts: Fonts, language: string) {
    this.#document = document;
    this.#faces = Object.keys(fonts) as Face[];
    for (const face of this.#faces) document.registerFont(face, fonts[face]);
    this.#graphemes = new Intl.Segmenter(language, { granularity: 'grapheme' });
    this.#words = new Intl.Segmenter(language, { granularity: 'word' });
  }

  /** The face that the writing asks for, unless only another one can draw it. */
  font(grapheme: string): Face {
    const usual: Face = chineseGrapheme.test(grapheme) ? 'chinese' : 'latin';
    return [usual, ...this.#faces].find((face) => this.#draws(face, grapheme)) ?? usual;
  }

  lines(value: string, width: number, size = bodySize): TextLine[] {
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
    for (const token of this.#tokens(displayed(value))) {
      const set = this.#set(token, size);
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
        if (last?.font === grapheme.font) {
          last.value += grapheme.value;
          last.width += grapheme.width;
        } else {
          line.push(grapheme);
        }
        used += grapheme.width;
      }
    }
    return lines;
  }

  /** Draws what `lines` made of a text, or a part of it. */
  draw(lines: readonly TextLine[], x: number, top: number, width: number, style: TextStyle = {}): number {
    const { size = bodySize, align = 'left', color = '#11243A', isBold = false } = style;
    const document = this.#document;
    document.fontSize(size).fillColor(color);
    // The faces come in one weight: an outline in the same colour makes them bold.
    if (isBold) document.lineWidth(0.028 * size).strokeColor(color);
    for (const [index, line] of lines.entries()) {
      const baseline = top + index * lineStep(size) + ASCENT * size;
      let start = align === 'right' ? x + Math.max(0, width - lineWidth(line)) : x;
      for (const run of line) {
        const options = {
          lineBreak: false,
          baseline: 'alphabetic',
          features,
          fill: true,
          stroke: isBold,
        } as const;
        document.font(run.font).text(run.value, start, baseline, options);
        start += run.width;
      }
    }
    return lines.length * lineStep(size);
  }

  /** Wraps, draws, and tells the height. */
  text(value: string, x: number, top: number, width: number, style: TextStyle = {}): number {
    return this.draw(this.lines(value, width, style.size), x, top, width, style);
  }

  height(value: string, width: number, size = bodySize): number {
    return this.lines(value, width, size).length * lineStep(size);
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
    const addWords = (between: string) => {
      for (const { segment } of this.#words.segment(between)) tokens.push(segment);
    };
    let end = 0;
    for (const match of text.matchAll(codeOrNumber)) {
      addWords(text.slice(end, match.index));
      tokens.push(match[0]);
      end = match.index + match[0].length;
    }
    addWords(text.slice(end));
    return tokens;
  }

  #set(text: string, size: number): Run[] {
    return Array.from(this.#graphemes.segment(text), ({ segment }) => {
      const known = this.#measure(segment);
      return { ...known, width: known.width * size };
    });
  }

  #measure(grapheme: string): Run {
    let known = this.#known.get(grapheme);
    if (!known) {
      const font = this.font(grapheme);
      const value = pictograph.test(grapheme) && !this.#draws(font, grapheme) ? '' : grapheme;
      const document = this.#document.font(font).fontSize(MEASURED_SIZE);
      known = { value, font, width: document.widthOfString(value, { features }) / MEASURED_SIZE };
      this.#known.set(grapheme, known);
    }
    return known;
  }

  #draws(face: Face, grapheme: string): boolean {
    // The writer keeps the opened font to itself.
    const { _font } = this.#document.font(face) as unknown as {
      _font: { font: { hasGlyphForCodePoint(point: number): boolean } };
    };
    return [...grapheme].every((character) => _font.font.hasGlyphForCodePoint(character.codePointAt(0) ?? 0));
  }
}

const displayed = (text: string) =>
  documentDisplayText(text).replace(control, ' ').replace(variationSelector, '');

const lineWidth = (line: TextLine) => line.reduce((sum, run) => sum + run.width, 0);
