import { useCallback, useState } from 'react';
import type { DocumentProduct } from '../../../../shared/documents/document-types.ts';
import type { PricingWorkbenchState } from '../../../../shared/quotation/pricing-state.ts';
import { LandedQuotePanel } from '../landed/landed-quote-panel.tsx';
import type { ConfirmedPrice, LinePricingNeeds } from '../landed/use-line-pricing.ts';
import { type ChangeWork, withDestination, withLine } from './working-state.ts';

export type TakePrice = (productId: string, price: ConfirmedPrice | null) => void;

interface LinePriceProps
  extends Pick<
    LinePricingNeeds,
    | 'qty'
    | 'currency'
    | 'shipmentQty'
    | 'otherGoods'
    | 'freightTotals'
    | 'deliveryPlace'
    | 'deliveryAddress'
    | 'incoterm'
    | 'paymentTerms'
    | 'customerId'
  > {
  product: DocumentProduct;
  pricing: PricingWorkbenchState | undefined;
  change: ChangeWork;
  onPrice: TakePrice;
}

/** One product of the quotation, from its costs to the confirmed price. */
export function LinePrice({ product, pricing, change, onPrice, ...terms }: LinePriceProps) {
  const { id, model, name } = product;
  const { deliveryPlace } = terms;
  // The panel goes on from what was saved; what it tells later is nothing new to it.
  const [opened] = useState({ pricing, incoterm: terms.incoterm });
  return (
    <div id={priceId(id)}>
      <LandedQuotePanel
        {...terms}
        title={`${model} · ${name}`}
        productId={id}
        initialState={opened.pricing}
        // Only a new quotation follows the usual term.
        incoterm={opened.pricing ? opened.incoterm : terms.incoterm}
        onStateChange={useCallback(
          (state) => change((work) => withLine(work, id, { pricing: state })),
          [change, id],
        )}
        onQtyChange={useCallback((qty) => change((work) => withLine(work, id, { qty })), [change, id])}
        onDeliveryAddressChange={useCallback(
          (address) => change((work) => withDestination(work, deliveryPlace, address)),
          [change, deliveryPlace],
        )}
        onConfirm={useCallback((price) => onPrice(id, price), [onPrice, id])}
      />
    </div>
  );
}

export const priceId = (productId: string) => `price-of-${productId}`;
