import type { Currency } from '../currencies.ts';
import type { DeliveryPlace } from '../pricing/delivery-places.ts';
import { portKey } from '../pricing/lane-rates.ts';
import type { OceanInput } from '../pricing/ocean-input.ts';
import type { PricingWorkbenchState } from './pricing-state.ts';

/*
 * All that is kept of a price is what a person typed, together with what it was typed for: a volume for a quantity, a
 * distance for a way, an amount for a currency. Once that has changed the value counts no more, and its owner is told;
 * everything else is worked out anew. The page, drafts and reopened quotations go by the one table here.
 */

/** What a line is priced for. */
export interface PriceOccasion {
  qty: number;
  /** Products and quantities of all that travels with it. */
  goods: string;
  deliveryPlace: DeliveryPlace;
  deliveryAddress: string;
  /** Of the product's costs. Null: nobody can tell any more; undefined: nobody has said yet. */
  costCurrency: Currency | null | undefined;
}

export type TypedValues = Pick<
  PricingWorkbenchState,
  | 'freight'
  | 'freightTotalsMode'
  | 'overrides'
  | 'ocean'
  | 'destinationPerOrder'
  | 'lastMilePerOrder'
  | 'dutyRatePercent'
> & { concession?: PricingWorkbenchState['concession'] | undefined };

/** What a value can be typed for, and how its owner is told that it was another. */
const aspects = {
  qty: 'quantity',
  goods: 'quantity',
  place: 'way',
  address: 'way',
  origin: 'way',
  inlandEnd: 'way',
  loadingPort: 'way',
  destinationPort: 'way',
  container: 'way',
  costs: 'currency',
} as const;
type Aspect = keyof typeof aspects;
type Subject = Readonly<Record<Aspect, string>>;
/** By the name of the value. One that isn't here was typed for whatever is asked. */
export type TypedFor = Readonly<Record<string, Partial<Subject>>>;

/** For an aspect that earlier versions didn't keep: nobody can tell any more, so the value has to be typed again. */
export const UNKNOWN = '?';

/** What doesn't count, with its name, by what has changed since it was typed, or may have. */
export type LeftOut = Partial<Record<(typeof aspects)[Aspect] | 'unsure', string[]>>;

interface TypedField {
  /** Where it stands in the values. */
  path: readonly [string, string?];
  of: readonly Aspect[];
  /** As the user knows it. Without one, something else says that it is missing. */
  label?: string;
  /** Where it is asked for, if not everywhere: elsewhere nobody misses it. */
  at?: readonly DeliveryPlace[];
}

const way = ['place', 'address'] as const;
/** Goods for the sea travel inland to the port of loading, wherever they go from there. */
const inland = ['origin', 'inlandEnd'] as const;
const lane = [...way, 'loadingPort', 'destinationPort', 'container'] as const;

const atSea = ['destinationPort', 'door'] as const;
const exported = ['originPort', ...atSea] as const;
const onTheRoad = ['domestic', ...exported] as const;

/**
 * Freight is asked for a load, fees are paid for an order. Other lines may be added to a shipment after its freight was
 * typed for each: only the volume and weight of all of them are then another.
 */
const typedFields: readonly TypedField[] = [
  { path: ['freightTotalsMode'], of: ['goods'] },
  { path: ['freight', 'totalCbm'], of: ['goods'], label: '本票体积', at: onTheRoad },
  { path: ['freight', 'totalKg'], of: ['goods'], label: '本票毛重', at: onTheRoad },
  { path: ['freight', 'distanceKm'], of: inland, label: '里程', at: onTheRoad },
  {
    path: ['overrides', 'inlandPerOrder'],
    of: [...inland, 'qty', 'costs'],
    label: '内陆运费',
    at: onTheRoad,
  },
  { path: ['overrides', 'customsPerOrder'], of: ['costs'], label: '报关费', at: exported },
  { path: ['overrides', 'portChargesPerOrder'], of: ['costs'], label: '港杂费', at: exported },
  { path: ['overrides', 'freightPerUnit'], of: [...way, 'costs'], label: '每件国际运费', at: atSea },
  { path: ['ocean', 'destinationPort'], of: way },
  { path: ['ocean', 'useManual'], of: lane },
  { path: ['ocean', 'manualAmount'], of: [...lane, 'qty'], label: '海运费', at: atSea },
  { path: ['ocean', 'deliveryDestination'], of: ['loadingPort', 'destinationPort'] },
  { path: ['destinationPerOrder'], of: [...way, 'costs'], label: '目的港费用', at: ['door'] },
  { path: ['lastMilePerOrder'], of: [...way, 'qty', 'costs'], label: '末端派送费用', at: ['door'] },
  { path: ['dutyRatePercent'], of: way, label: '进口关税率', at: ['door'] },
  // What was given way in is printed for the customer, and goes with its price.
  { path: ['concession', 'exwUnitPrice'], of: ['qty', 'costs'], label: '供应商特价' },
  { path: ['concession', 'leadTime'], of: ['qty', 'costs'] },
  { path: ['concession', 'packagingPerUnit'], of: ['costs'], label: '替代包装成本' },
  { path: ['concession', 'packagingDescription'], of: ['costs'] },
];

export const emptyOcean: OceanInput = {
  originPort: '',
  destinationPort: '',
  containerType: '40HQ',
  containerCount: 1,
  currency: 'USD',
};

export const isSeaLeg = (place: DeliveryPlace) => place === 'destinationPort' || place === 'door';

/** What counts on this occasion, and what was typed for another one. */
export function valuesFor<Values extends TypedValues>(
  values: Values,
  typedFor: TypedFor,
  occasion: PriceOccasion,
): { values: Values; leftOut: LeftOut } {
  const { deliveryPlace, deliveryAddress } = occasion;
  const now = subjectOf(values, occasion);
  const leftOut: LeftOut = {};
  let counting = values;
  for (const { path, of, label, at } of typedFields) {
    const then = typedFor[nameOf(path)];
    const changed = then && of.find((aspect) => !isSame(then[aspect], now[aspect]));
    const value = valueAt(values, path);
    if (!changed || !isTyped(value)) continue;
    counting = withValue(counting, path, undefined);
    if (!label || at?.includes(deliveryPlace) === false) continue;
    const reason = then[changed] === UNKNOWN ? 'unsure' : aspects[changed];
    leftOut[reason] = [...(leftOut[reason] ?? []), `${label}（${value}）`];
  }
  const { freight, ocean } = counting;
  const isAtPort = deliveryPlace === 'destinationPort';
  return {
    values: {
      ...counting,
      freight: { ...freight, destination: deliveryAddress },
      ...((ocean || isAtPort) && {
        // Goods that are delivered at a port go by sea to that one.
        ocean: { ...emptyOcean, ...ocean, ...(isAtPort && { destinationPort: deliveryAddress }) },
      }),
    },
    leftOut,
  };
}

/** What the user changes is typed for this occasion. All else stays as it was, also what doesn't count just now. */
export function withTyped<Values extends TypedValues>(
  values: Values,
  typedFor: TypedFor,
  changes: Partial<Values>,
  occasion: PriceOccasion,
): { values: Values; typedFor: TypedFor } {
  const shown = valuesFor(values, typedFor, occasion).values;
  let next = { ...shown, ...changes };
  const subject = subjectOf(next, occasion);
  const former = subjectOf(shown, occasion);
  const isSettled = ([aspect, now]: [string, string]) => former[aspect as Aspect] === now;
  // A port that is being typed may still be half a name.
  const subjects = { ...settled(typedFor, Object.fromEntries(Object.entries(subject).filter(isSettled))) };
  for (const { path } of typedFields) {
    if (valueAt(next, path) !== valueAt(shown, path)) subjects[nameOf(path)] = subject;
    else if (valueAt(next, path) !== valueAt(values, path)) {
      next = withValue(next, path, valueAt(values, path));
    }
  }
  return { values: next, typedFor: subjects };
}

/** The user says that what was typed for another quantity, or nobody knows for what, is right for this occasion too. */
export function typedForThisToo(
  values: TypedValues,
  typedFor: TypedFor,
  occasion: PriceOccasion,
  reason: 'quantity' | 'unsure',
): TypedFor {
  const now = subjectOf(values, occasion);
  return eachAspect(typedFor, (then, aspect) => {
    const isMeant = then === UNKNOWN ? reason === 'unsure' : reason === aspects[aspect];
    return isMeant ? now[aspect] : then;
  });
}

/** What was typed before anybody knew the currency of the costs was typed for that. */
export const typedForCosts = (typedFor: TypedFor, costCurrency: Currency) =>
  settled(typedFor, { costs: costCurrency });

/** The user answers for all of it. */
export const typedForAgreed = (values: TypedValues, typedFor: TypedFor, occasion: PriceOccasion) =>
  settled(typedFor, subjectOf(values, occasion));

/** What was still open when a value was typed belongs to it as soon as it is known. */
const settled = (typedFor: TypedFor, known: Partial<Subject>) =>
  eachAspect(typedFor, (then, aspect) => then || (known[aspect] ?? ''));

function eachAspect(typedFor: TypedFor, change: (then: string, aspect: Aspect) => string): TypedFor {
  const changed = (subject: Partial<Subject>) =>
    Object.fromEntries(Object.entries(subject).map(([name, then]) => [name, change(then, name as Aspect)]));
  return Object.fromEntries(Object.entries(typedFor).map(([name, subject]) => [name, changed(subject)]));
}

/** Of values that were all typed for the same. */
export function typedForAll(values: TypedValues, occasion: PriceOccasion): TypedFor {
  const subject = subjectOf(values, occasion);
  return Object.fromEntries(typedFields.map(({ path }) => [nameOf(path), subject]));
}

/** As a draft keeps it: nothing of a value that nobody typed. */
export function keptTypedFor(
  values: TypedValues,
  typedFor: TypedFor,
  costCurrency: PriceOccasion['costCurrency'],
): PricingWorkbenchState['typedFor'] {
  const each = typedFields.flatMap(({ path, of }) => {
    const subject = typedFor[nameOf(path)];
    if (!subject || !isTyped(valueAt(values, path))) return [];
    return [[nameOf(path), Object.fromEntries(of.map((aspect) => [aspect, subject[aspect] ?? '']))]];
  });
  if (each.length === 0) return undefined;
  return { each: Object.fromEntries(each), ...(costCurrency !== undefined && { costCurrency }) };
}

/** Whether there is anything that counts only for what it was typed for. */
export const hasTypedValues = (values: TypedValues) => hasAny(values, () => true);
/** Whether any amount is in the currency of the product's costs. */
export const hasTypedCosts = (values: TypedValues) => hasAny(values, ({ of }) => of.includes('costs'));

function hasAny(values: TypedValues, isMeant: (field: TypedField) => boolean): boolean {
  return typedFields.some((field) => field.label && isMeant(field) && isTyped(valueAt(values, field.path)));
}

function subjectOf({ freight, ...values }: TypedValues, occasion: PriceOccasion): Subject {
  // Of a port that follows the delivery address none is kept.
  const ocean = { ...emptyOcean, ...values.ocean };
  const { qty, goods, deliveryPlace, deliveryAddress, costCurrency } = occasion;
  const address = portKey(deliveryAddress);
  const loadingPort = isSeaLeg(deliveryPlace) ? portKey(ocean.originPort) : '';
  const inlandEnd = deliveryPlace === 'factory' ? '' : address;
  return {
    qty: String(qty),
    goods,
    place: deliveryPlace,
    address,
    // Without one they leave from the product's own factory.
    origin: portKey(freight.origin) || 'factory',
    inlandEnd: isSeaLeg(deliveryPlace) ? loadingPort : inlandEnd,
    loadingPort,
    destinationPort: deliveryPlace === 'destinationPort' ? address : portKey(ocean.destinationPort),
    container: ocean.containerType,
    costs: costCurrency === null ? UNKNOWN : (costCurrency ?? ''),
  };
}

/** What was still open when a value was typed, or is open now, is not another. */
const isSame = (then = '', now = '') => then === '' || now === '' || then === now;
const isTyped = (value: unknown) => value !== undefined && value !== '' && value !== 'automatic';
const nameOf = (path: TypedField['path']) => path.at(-1) ?? '';

function valueAt(values: object, [name, inner]: TypedField['path']): unknown {
  const value = (values as Record<string, unknown>)[name];
  return inner === undefined ? value : (value as Record<string, unknown> | undefined)?.[inner];
}

function withValue<Values extends object>(
  values: Values,
  [name, inner]: TypedField['path'],
  value: unknown,
): Values {
  const { [name]: former, ...others } = values as Record<string, unknown>;
  if (inner === undefined) return (value === undefined ? others : { ...others, [name]: value }) as Values;
  // The user has just done away with the whole group.
  if (!former) return values;
  return { ...others, [name]: withValue(former, [inner], value) } as Values;
}
