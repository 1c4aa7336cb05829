/** Why a price can't be worked out, in words for the user. Every other error of a price rule is a fault of ours. */
export class PricingRefusal extends Error {
  override name = 'PricingRefusal';
}
