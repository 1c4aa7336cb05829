import { globSync, readFileSync } from 'node:fs';
import { type ESTree, parseSync, Visitor } from 'vite';
import { expect, test } from 'vitest';
import { wordsOfCodes } from '../web/api/refusal-words.ts';

interface Refusal {
  code: string;
  status: number;
  texts: string[];
}

/** The refusals of a file, each with its text as far as the file itself tells it: in the call, or in a constant above. */
function refusalsIn(file: string): Refusal[] {
  const refusals: Refusal[] = [];
  const names: { name: string; value?: ESTree.Expression }[] = [];
  const textsOf = (node: ESTree.Node | undefined): string[] => {
    switch (node?.type) {
      case 'Literal':
        return [String(node.value)];
      case 'TemplateLiteral':
        return [node.quasis.map(({ value }) => value.raw).join('')];
      case 'ConditionalExpression':
        return [...textsOf(node.consequent), ...textsOf(node.alternate)];
      case 'Identifier':
        return textsOf(names.findLast(({ name }) => name === node.name)?.value);
      default:
        return [];
    }
  };
  // A text that the caller gives: the call is what would have to be read.
  const hideOuterNames = ({ params }: ESTree.Function | ESTree.ArrowFunctionExpression) => {
    for (const param of params) if (param.type === 'Identifier') names.push({ name: param.name });
  };
  const { program } = parseSync(file, readFileSync(file, 'utf8'));
  new Visitor({
    FunctionDeclaration: hideOuterNames,
    FunctionExpression: hideOuterNames,
    ArrowFunctionExpression: hideOuterNames,
    VariableDeclarator({ id, init }) {
      if (id.type === 'Identifier' && init) names.push({ name: id.name, value: init });
    },
    NewExpression({ callee, arguments: [code, status, text] }) {
      if (callee.type !== 'Identifier' || callee.name !== 'DomainError') return;
      if (code?.type !== 'Literal') return;
      refusals.push({ code: String(code.value), status: Number(textsOf(status)[0]), texts: textsOf(text) });
    },
  }).visit(program);
  return refusals;
}

test('the user reads every refusal in Chinese', () => {
  const files = globSync('{server,shared,tools}/**/*.ts', { exclude: ['**/*.test.ts'] });
  const refusals = files.flatMap(refusalsIn);
  expect(refusals.length).toBeGreaterThan(100);
  const isEnglish = ({ texts }: Refusal) => texts.some((text) => !/\p{Script=Han}/u.test(text));
  // Only Meta reads the answers to its deliveries; these two statuses have words of their own.
  const needsWords = ({ code, status }: Refusal) =>
    ![401, 404].includes(status) && !code.startsWith('META_WEBHOOK_');
  const silent = refusals
    .filter(isEnglish)
    .filter(needsWords)
    .filter(({ code }) => !(code in wordsOfCodes));
  expect(silent, 'English texts whose codes have no words in web/api/refusal-words.ts').toEqual([]);
  // The login answers by itself, without a `DomainError`.
  const server = files.filter((file) => file.startsWith('server')).map((file) => readFileSync(file, 'utf8'));
  const unused = Object.keys(wordsOfCodes).filter(
    (code) => !server.some((source) => source.includes(`'${code}'`)),
  );
  expect(unused, 'Words for codes that nobody refuses with').toEqual([]);
});
