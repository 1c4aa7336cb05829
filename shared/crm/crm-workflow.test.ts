import { expect, test } from 'vitest';
import { classifyCustomer } from './crm-workflow.ts';

const code = 'Your verification code is below';

test.each([
  ['a person said so', { manual: 'contact', stage: 'inquiry', businessFacts: true }, code, 'contact', true],
  ['a person set a stage', { stage: 'inquiry', businessFacts: true }, code, 'opportunity', true],
  ['there was business', { businessFacts: true }, code, 'customer', true],
  ['a service sends codes', {}, `MOQ?\n${code}`, 'system', false],
  ['a service sends codes', {}, 'ONE-TIME password: 1234', 'system', false],
  ['somebody asks for goods', {}, 'please send your catalogs and moq', 'uncertain', false],
  ['somebody asks for a price', {}, '要FOB价', 'uncertain', false],
  ['nothing is known', {}, 'stop fobbing me off', 'contact', false],
] as const)('%s: %j with %j is a %s', (_, facts, body, kind, confirmed) => {
  expect(classifyCustomer({ ...facts, messages: [{ body }] })).toMatchObject({ kind, confirmed });
});
