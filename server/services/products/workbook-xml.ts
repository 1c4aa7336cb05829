import { posix } from 'node:path';
import { SaxesParser } from 'saxes';
import { tableRefused } from './table-limits.ts';
import type { WorkbookFiles } from './workbook-guard.ts';

/** Far more than a cell can hold. */
const MAX_TEXT = 1_000_000;
/** A sheet needs about ten. Each element that is open takes memory, and few bytes can open millions. */
const MAX_DEPTH = 100;

interface Handlers {
  /** Names come without the prefix that some programs write before them. */
  open?(name: string, attributes: Record<string, string>): void;
  /** With the text that stood directly in the element. */
  close?(name: string, text: string): void;
  /** Once it says so, the rest stays unread. */
  isDone?(): boolean;
}

/**
 * Reads a file of the workbook piece by piece: a sheet can unpack to 50 MB, and as a tree it would take many times as
 * much. A missing file has no elements.
 */
export async function readXml(files: WorkbookFiles, path: string, handlers: Handlers): Promise<void> {
  const { open, close, isDone = () => false } = handlers;
  const parser = new SaxesParser();
  const decoder = new TextDecoder();
  let text = '';
  let sinceTag = 0;
  let depth = 0;
  parser.on('error', (error) => {
    throw error;
  });
  parser.on('opentag', ({ name, attributes }) => {
    if (++depth > MAX_DEPTH) throw tableRefused('XLSX 文件已损坏');
    text = '';
    sinceTag = 0;
    const plain = Object.entries(attributes).map(([key, value]) => [withoutPrefix(key), value]);
    if (!isDone()) open?.(withoutPrefix(name), Object.fromEntries(plain));
  });
  parser.on('text', (piece) => {
    text += piece;
  });
  parser.on('cdata', (piece) => {
    text += piece;
  });
  parser.on('closetag', ({ name }) => {
    depth--;
    // Excel writes a carriage return so.
    if (!isDone()) close?.(withoutPrefix(name), text.replace(/_x000D_\n?/gi, '\n'));
    text = '';
    sinceTag = 0;
  });
  for await (const chunk of (await files.get(path)?.()) ?? []) {
    sinceTag += chunk.length;
    if (sinceTag > MAX_TEXT) throw new Error(`A text without end in ${path}`);
    parser.write(decoder.decode(chunk, { stream: true }));
    if (isDone()) return;
  }
}

/** Which files a file names, by the ids that it uses for them. */
export async function readRelations(files: WorkbookFiles, path: string): Promise<Map<string, Relation>> {
  const relations = new Map<string, Relation>();
  const folder = posix.dirname(path);
  await readXml(files, posix.join(folder, '_rels', `${posix.basename(path)}.rels`), {
    open(name, { Id = '', Type = '', Target = '' }) {
      if (name !== 'Relationship') return;
      const target = posix.resolve('/', folder, Target).slice(1);
      relations.set(Id, { kind: posix.basename(Type), target });
    },
  });
  return relations;
}

interface Relation {
  /** Such as "worksheet". */
  kind: string;
  target: string;
}

function withoutPrefix(name: string): string {
  return name.slice(name.indexOf(':') + 1);
}
