import { existsSync, globSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';

const read = (path: string) => readFileSync(path, 'utf8');
const withoutBlanks = (text: string) => text.replace(/\s/g, '');

/** Names of files and folders, as the guide or the top folder sees them. What is built need not be there. */
function missingPaths(text: string, folder: string): string[] {
  const paths = [...text.matchAll(/`((?:[\w-]+\/)+[\w.-]+\/?)`/g)].map(([, path = '']) => path);
  return paths.filter(
    (path) => !/^dist\/|NOUN/.test(path) && !existsSync(path) && !existsSync(join(folder, path)),
  );
}

/** Of lines such as "- `first(value)`, `second` in `text.ts`: what they guarantee". */
function missingBlocks(text: string, folder: string): string[] {
  return [...text.matchAll(/^- (`[^:]+?`) in `([^`]+\.tsx?)`/gm)].flatMap(([, blocks = '', path = '']) => {
    const code = existsSync(join(folder, path)) ? read(join(folder, path)) : '';
    return [...blocks.matchAll(/`(\w+)/g)].flatMap(([, name = '']) => (code.includes(name) ? [] : [name]));
  });
}

/** Each example names its file above it, and leaves out lines of it. */
function inventedLines(text: string): string[] {
  return [...text.matchAll(/```tsx?\n(.*?)```/gs)].flatMap(([, example = '']) => {
    let code = '';
    return example.split('\n').filter((line) => {
      const [, path] = /^\/\/ (\S+\.tsx?)$/.exec(line) ?? [];
      if (path) code = withoutBlanks(read(path));
      return !path && !line.includes('…') && !code.includes(withoutBlanks(line));
    });
  });
}

test('the files, building blocks and examples that the guides show are there', () => {
  const guides = globSync('{*.md,{shared,tools,server,web}/**/README.md}');
  expect(guides.length).toBeGreaterThan(5);
  for (const guide of guides) {
    const [text, folder] = [read(guide), dirname(guide)];
    const wrong = [...missingPaths(text, folder), ...missingBlocks(text, folder), ...inventedLines(text)];
    expect(wrong, guide).toEqual([]);
  }
});
