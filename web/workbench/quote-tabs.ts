/** The views of the quotes page, in its order. */
const quoteTabs = ['documents', 'products'] as const;

export type QuoteTab = (typeof quoteTabs)[number];

export function isQuoteTab(name: string | null): name is QuoteTab {
  return quoteTabs.some((tab) => tab === name);
}
