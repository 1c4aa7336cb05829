import { expect, test } from 'vitest';
import type { DocumentProduct } from '../../../../shared/documents/document-types.ts';
import {
  dealOf,
  emptyWork,
  type Known,
  type Work,
  withCustomer,
  withDeliveryPlace,
  withDesignatedBuyer,
  withDestination,
} from './working-state.ts';

const from = (id: string, default_origin: string) => ({ id, default_origin }) as DocumentProduct;
const known: Known = {
  defaults: undefined,
  products: [from('a', '永康'), from('b', '永康 '), from('c', '宁波')],
  ownOrigins: [{ address: '上海', isDefault: true }],
  company: '',
};
const destination = (work: Work) => dealOf(work, known).destination;
const turnTo = (work: Work, place: Work['deliveryPlace']) =>
  withDeliveryPlace(work, place, destination(work));

test('each place of delivery keeps its own address, until another customer is chosen', () => {
  const toPort = withDestination(turnTo(emptyWork('x'), 'destinationPort'), 'Hamburg');
  const toDoor = withDestination(turnTo(toPort, 'door'), 'Berlin');
  expect(destination(turnTo(toDoor, 'destinationPort'))).toBe('Hamburg');
  expect(destination(turnTo(turnTo(toDoor, 'destinationPort'), 'door'))).toBe('Berlin');

  const other = withCustomer(withDesignatedBuyer(toDoor, true), 'y', undefined);
  expect([destination(other), destination(turnTo(other, 'destinationPort')), other.terms]).toEqual([
    '',
    '',
    {},
  ]);
});

test('what only an earlier document says of one customer is not said to the next', () => {
  const terms = {
    marks: 'ZETA / SANTOS',
    shipment: 'Zeta’s forwarder fetches it',
    shippingTerms: 'Special price for Zeta only',
    dispute: 'At the seat of Zeta',
    settlementInstructions: 'L/C',
    payment: 'Cash',
  };
  const usual = { settlementInstructions: 'L/C' } as Known['defaults'];
  const next = withCustomer({ ...emptyWork('zeta'), terms }, 'other', usual);
  expect(next).toMatchObject({
    terms: { payment: 'Cash' },
    leftTerms: ['唛头', '装运期', '装运条款', '争议解决'],
  });
  expect(Object.keys(next.terms)).toEqual(['payment']);
  expect(withCustomer(emptyWork('zeta'), 'other', usual)).not.toHaveProperty('leftTerms');
});

test.each([
  ['the factory of all products', ['a', 'b'], '永康'],
  ['none while they come from several', ['a', 'c'], ''],
  ['the owner’s own when no product tells', ['gone'], '上海'],
])('goods are fetched at %s', (_, products, address) => {
  expect(destination(turnTo(emptyWork('x', products), 'factory'))).toBe(address);
});
