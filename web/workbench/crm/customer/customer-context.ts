/** A conversation of the customer, as the screens name it. */
export interface CustomerContext {
  accountId: string;
  conversationId: string;
  label: string;
}
