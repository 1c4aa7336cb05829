/** A conversation of the customer, as the screens name it. */
export interface CustomerContext {
  accountId: string;
  conversationId: string;
  label: string;
}

/** "USD 1,250.00". The amount comes as text, which no binary number has rounded. */
export function moneyText(currency: string | null, amount: string): string {
  const grouped = amount.replace(/\B(?=(?:\d{3})+(?:\.|$))/g, ',');
  return currency ? `${currency} ${grouped}` : grouped;
}
