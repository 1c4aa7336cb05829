import { deliveryOf } from './delivery-places.ts';
import { termFees } from './incoterm-fees.ts';
import { portKey } from './lane-rates.ts';
import type { LandedQuoteRequest } from './quote-request.ts';

/** Why the freight in a price may belong to another way than the one that the document names; else nothing. */
export function quoteRouteIssue(
  request: Pick<LandedQuoteRequest, 'deliveryPlace' | 'incoterm' | 'freight' | 'ocean'>,
  documentDestination: string,
  documentLoadingPort = '',
): string | undefined {
  const { deliveryPlace, incoterm } = deliveryOf(request);
  if (deliveryPlace === 'factory') return undefined;
  const { ocean } = request;
  const destination = portKey(documentDestination);
  const freightDestination = portKey(request.freight?.destination ?? '');
  if (destination && freightDestination && destination !== freightDestination) {
    return '单据目的地与运费核算地址不一致，请重新核算';
  }
  if (!ocean || !termFees[incoterm].includes('freightCost')) return undefined;

  const originPort = portKey(ocean.originPort);
  const destinationPort = portKey(ocean.destinationPort);
  const loadingPort = portKey(documentLoadingPort);
  if (!originPort || !destinationPort) return '请重新选择并确认海运起运港和目的港';
  if (loadingPort && loadingPort !== originPort) return '单据装运港与计费航线不一致，请重新核算';
  if (deliveryPlace === 'destinationPort' && destination && destination !== destinationPort) {
    return '单据目的港与计费航线不一致，请重新核算';
  }
  // A door lies elsewhere than its port, so only the user can tell that a lane leads there.
  const confirmed = [portKey(ocean.deliveryDestination ?? ''), freightDestination];
  if (deliveryPlace === 'door' && !(destination && confirmed.every((place) => place === destination))) {
    return '客户地址对应的海运航线尚未确认，请核对目的港及费用后确认此航线用于当前客户地址';
  }
  return undefined;
}
