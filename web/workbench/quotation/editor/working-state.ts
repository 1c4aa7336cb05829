import type { Currency } from '../../../../shared/currencies.ts';
import type { DocumentSettings } from '../../../../shared/documents/document-defaults.ts';
import type { DocumentParty } from '../../../../shared/documents/document-payload.ts';
import type { DocumentLanguage, DocumentProduct } from '../../../../shared/documents/document-types.ts';
import { paymentForLanguage, paymentTermSelection } from '../../../../shared/documents/payment-terms.ts';
import { type DeliveryPlace, deliveryForTerm } from '../../../../shared/pricing/delivery-places.ts';
import { shipmentPacking } from '../../../../shared/pricing/packing.ts';
import {
  emptyPricingWorkbenchState,
  type PricingWorkbenchState,
} from '../../../../shared/quotation/pricing-state.ts';
import type { QuotationDraftInput, QuotationTerms } from '../../../../shared/quotation/quotation-draft.ts';

export interface WorkLine {
  productId: string;
  /** Null while its field is empty. */
  qty: number | null;
  /** What its panel last told. */
  pricing?: PricingWorkbenchState;
}

/** What was typed and chosen in the workbench. What is undefined follows the owner's defaults. */
export interface Work {
  title: string;
  conversationId: string | null;
  currency?: Currency | undefined;
  language?: DocumentLanguage | undefined;
  deliveryPlace?: DeliveryPlace | undefined;
  destination?: string | undefined;
  /** What was typed for the other places, to be found again there. */
  deliveryLocations: Partial<Record<DeliveryPlace, string>>;
  /** The message that the destination was taken from. */
  addressSource?: QuotationDraftInput['addressSource'] | undefined;
  terms: QuotationTerms;
  showQuantityPrices: boolean;
  /** What was agreed with another customer and stays there, by its name. */
  leftTerms?: readonly string[];
  lines: WorkLine[];
}

export type ChangeWork = (change: (work: Work) => Work) => void;

/** Quantity of a product that was just chosen. */
const USUAL_QTY = 100;
const unnamed = '新报价';

export function emptyWork(conversationId: string | null, productIds: readonly string[] = []): Work {
  return {
    title: '',
    conversationId,
    deliveryLocations: {},
    terms: {},
    showQuantityPrices: true,
    lines: productIds.map((productId) => ({ productId, qty: USUAL_QTY })),
  };
}

export function workOf(draft: QuotationDraftInput, conversationId: string | null): Work {
  const { title, deliveryPlace, destination } = draft;
  return {
    // A name that says nothing makes way for the products.
    title: title === unnamed && draft.lines.length === 0 ? '' : title,
    conversationId: draft.conversationId ?? conversationId,
    currency: draft.currency,
    language: draft.language,
    deliveryPlace,
    destination: destination || undefined,
    deliveryLocations: draft.deliveryLocations ?? { [deliveryPlace]: destination },
    addressSource: draft.addressSource,
    terms: draft.documentTerms ?? {},
    showQuantityPrices: draft.showQuantityPrices ?? true,
    lines: draft.lines,
  };
}

/** What the workbench rests on, and reads when it opens. */
export interface Known {
  defaults: DocumentSettings | undefined;
  products: readonly DocumentProduct[];
  /** Where the owner sends from. */
  ownOrigins: readonly { address: string; isDefault: boolean }[];
  /** The name that the owner trades under. */
  company: string;
}

/** The quotation as it stands, with the defaults for all that was left open. */
export function dealOf(work: Work, { defaults, products, ownOrigins }: Known) {
  const { deliveryLocations, terms } = work;
  const lines = work.lines.map((line) => ({
    ...line,
    product: products.find(({ id }) => id === line.productId),
  }));
  const factories = distinct(lines.map(({ product }) => product?.default_origin));
  const ownFactory = ownOrigins.find(({ isDefault }) => isDefault)?.address ?? '';
  const deliveryPlace = work.deliveryPlace ?? deliveryForTerm(defaults?.incoterm ?? 'FOB');
  const factory = factories.length > 1 ? '' : (factories[0] ?? ownFactory);
  const usualPorts: { [Place in DeliveryPlace]?: string | undefined } = {
    originPort: defaults?.loadingPort,
    destinationPort: defaults?.destination,
  };
  const left = deliveryLocations[deliveryPlace];
  // What an earlier quotation leaves open is for the user to say: the usual port may be another customer's.
  const place = deliveryPlace === 'factory' ? left || factory : (left ?? usualPorts[deliveryPlace]);
  const language = work.language ?? defaults?.language ?? 'en';
  const packing = shipmentPacking(lines.map(({ product, qty }) => ({ product, quantity: qty ?? 0 })));
  const payment = terms.payment ?? paymentForLanguage(defaults?.payment ?? '', language);
  const choice = paymentTermSelection(payment);
  return {
    currency: work.currency ?? defaults?.currency ?? 'USD',
    language,
    deliveryPlace,
    destination: work.destination ?? place ?? '',
    payment,
    /** The same in any language of the document. */
    paymentTerms: choice === 'custom' ? payment : choice,
    lines,
    /** Where the chosen products come from. */
    factories,
    packing,
    shipmentQty: lines.reduce((sum, { qty }) => sum + (qty ?? 0), 0),
  };
}
export type Deal = ReturnType<typeof dealOf>;

export function distinct(texts: readonly (string | undefined)[]): string[] {
  return [...new Set(texts.map((text) => text?.trim() ?? ''))].filter(Boolean);
}

/** What travels with a line: volume and weight of a shipment are typed for all of it. */
export function goodsBeside(lines: Work['lines'], productId: string): string {
  const others = lines.filter((line) => line.productId !== productId);
  return others.map((line) => `${line.productId} ${line.qty}`).join();
}

/** As it is saved. A quantity that is still missing makes it refused. */
export function draftInputOf(work: Work, deal: Deal): QuotationDraftInput {
  const { conversationId, addressSource, terms, showQuantityPrices } = work;
  const { currency, language, deliveryPlace, destination, lines } = deal;
  const models = lines.flatMap(({ product }) => product?.model ?? []).join(' / ');
  // One that its field refused for its length must not keep the whole draft from being saved once another place is chosen.
  const fitting = Object.entries(work.deliveryLocations).filter(([, text]) => text.trim().length <= 200);
  return {
    title: work.title.trim() || models.slice(0, 140) || unnamed,
    conversationId,
    currency,
    language,
    deliveryPlace,
    destination,
    ...(Object.keys(terms).length > 0 && { documentTerms: terms }),
    showQuantityPrices,
    deliveryLocations: { ...Object.fromEntries(fitting), [deliveryPlace]: destination },
    ...(addressSource && { addressSource }),
    lines: work.lines.map(({ productId, qty, pricing }) => ({
      productId,
      qty: qty ?? 0,
      pricing: pricing ?? emptyPricingWorkbenchState(destination),
    })),
  };
}

// What the fields do to the work.

export function withProduct(work: Work, productId: string): Work {
  const isChosen = work.lines.some((line) => line.productId === productId);
  return isChosen ? work : { ...work, lines: [...work.lines, { productId, qty: USUAL_QTY }] };
}

export function withLine(work: Work, productId: string, changes: Partial<WorkLine>): Work {
  const lines = work.lines.map((line) => (line.productId === productId ? { ...line, ...changes } : line));
  return { ...work, lines };
}

export function withoutLine(work: Work, productId: string): Work {
  return { ...work, lines: work.lines.filter((line) => line.productId !== productId) };
}

export function withTerms(
  work: Work,
  changes: { [Key in keyof QuotationTerms]?: QuotationTerms[Key] | undefined },
): Work {
  const terms = Object.entries({ ...work.terms, ...changes }).filter(([, value]) => value !== undefined);
  return { ...work, terms: Object.fromEntries(terms) };
}

const noBuyer = {
  buyer: undefined,
  buyerReference: undefined,
  buyerSourceConversationId: undefined,
  buyerMode: undefined,
};

/** Terms that only come with an earlier document: nobody sees them here before the next one is there. */
const unseenTerms = {
  marks: '唛头',
  shipment: '装运期',
  shippingTerms: '装运条款',
  dispute: '争议解决',
  settlementInstructions: '收款安排',
} as const;

/** Where one customer's goods go, who pays for them and what else was agreed is nothing for the next. */
export function withCustomer(work: Work, conversationId: string | null, defaults: Known['defaults']): Work {
  const unseen = Object.keys(unseenTerms) as (keyof typeof unseenTerms)[];
  const agreed = unseen.filter((term) => work.terms[term] && work.terms[term] !== defaults?.[term]);
  const left: string[] = agreed.map((term) => unseenTerms[term]);
  // The line's own panel takes it back.
  const isPromised = work.lines.some(({ pricing }) => pricing?.concession?.customerRebate);
  if (isPromised && work.conversationId) left.push('返点承诺');
  const cleared = Object.fromEntries(unseen.map((term) => [term, undefined]));
  return {
    ...withTerms(work, { ...noBuyer, ...cleared, rebateSourceDocumentId: undefined }),
    ...(left.length > 0 && { leftTerms: left }),
    conversationId,
    destination: undefined,
    deliveryLocations: {},
    addressSource: undefined,
  };
}

/** The customer under the name that documents shall have, or whoever pays for them. */
export function withBuyer(work: Work, buyer: DocumentParty): Work {
  const { conversationId, terms } = work;
  return withTerms(work, {
    buyer,
    buyerMode: terms.buyerMode ?? 'contact',
    ...(conversationId && { buyerSourceConversationId: conversationId }),
  });
}

/** The customer pays, or somebody whom the user names. */
export function withDesignatedBuyer(work: Work, isDesignated: boolean): Work {
  const { conversationId } = work;
  const designated = {
    buyerMode: 'designated',
    buyer: { name: '', address: '', contact: '' },
    ...(conversationId && { buyerSourceConversationId: conversationId }),
  } as const;
  return withTerms(work, { ...noBuyer, ...(isDesignated && designated) });
}

export function withDeliveryPlace(
  work: Work,
  deliveryPlace: DeliveryPlace,
  left: Pick<Deal, 'deliveryPlace' | 'destination'>,
): Work {
  return {
    ...work,
    deliveryPlace,
    destination: undefined,
    addressSource: undefined,
    deliveryLocations: { ...work.deliveryLocations, [left.deliveryPlace]: left.destination },
  };
}

/** What was typed as a port of loading stays one, whatever term is the usual one by then. */
export function withDestination(
  work: Work,
  deliveryPlace: DeliveryPlace,
  destination: string,
  addressSource?: Work['addressSource'],
): Work {
  return { ...work, deliveryPlace, destination, addressSource };
}
