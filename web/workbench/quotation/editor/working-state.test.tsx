import { expect, test } from 'vitest';
import { defaultDocumentSettings } from '../../../../shared/documents/document-defaults.ts';
import type { DocumentProduct } from '../../../../shared/documents/document-types.ts';
import type { DeliveryPlace } from '../../../../shared/pricing/delivery-places.ts';
import {
  dealOf,
  draftInputOf,
  emptyWork,
  type Known,
  type Work,
  withCustomer,
  withDeliveryPlace,
  withDesignatedBuyer,
  withDestination,
  workOf,
} from './working-state.ts';

const from = (id: string, default_origin: string) => ({ id, default_origin }) as DocumentProduct;
const known: Known = {
  defaults: undefined,
  products: [from('a', '永康'), from('b', '永康 '), from('c', '宁波')],
  ownOrigins: [{ address: '上海', isDefault: true }],
  company: '',
};
const destination = (work: Work) => dealOf(work, known).destination;
const turnTo = (work: Work, place: DeliveryPlace) => withDeliveryPlace(work, place, dealOf(work, known));

test('each place of delivery keeps its own address, until another customer is chosen', () => {
  const toPort = withDestination(emptyWork('x'), 'destinationPort', 'Hamburg');
  const toDoor = withDestination(turnTo(toPort, 'door'), 'door', 'Berlin');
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

test('a quotation begins with the usual term and its port, and one that goes on from another with neither', () => {
  const usual = { incoterm: 'CIF', loadingPort: '宁波', destination: 'Hamburg' } as const;
  const deal = (work: Work) =>
    dealOf(work, { ...known, defaults: { ...defaultDocumentSettings(), ...usual } });
  const fresh = emptyWork('x');
  expect(deal(fresh)).toMatchObject({ deliveryPlace: 'destinationPort', destination: 'Hamburg' });
  const toPort = withDeliveryPlace(fresh, 'originPort', deal(fresh));
  expect(deal(toPort)).toMatchObject({ deliveryPlace: 'originPort', destination: '宁波' });
  // What was typed while another term was usual stands.
  const typed = withDestination(fresh, 'originPort', '');
  expect(deal(typed)).toMatchObject({ deliveryPlace: 'originPort', destination: '' });

  const earlier = workOf(
    { ...draftInputOf(fresh, deal(fresh)), destination: '', deliveryLocations: { destinationPort: '' } },
    'x',
  );
  expect(deal(earlier).destination).toBe('');
});
