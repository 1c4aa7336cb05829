import { createContext, useContext } from 'react';
import type { SettingsSection } from '../settings/settings-sections.ts';
import type { QuotationAims } from '../workbench/quotation/editor/new-quotation.tsx';
import type { QuoteTab } from '../workbench/quote-tabs.ts';
import type { ClientRoute, CustomerTab } from './client-route.ts';

/** A conversation that the chat is to open, and the message in it to point at. */
export interface ConversationRequest {
  conversationId?: string | undefined;
  messageId?: string | undefined;
}

/** What every screen may ask of the frame around it. */
export interface Shell {
  route: ClientRoute;
  openPage: (page: 'chat' | 'contacts') => void;
  /** The overview unless told otherwise; with a customer, their details over the list. */
  openCustomers: (tab?: CustomerTab, customerId?: string) => void;
  /** These two say whether the user agreed to leave. */
  openQuotes: (tab?: QuoteTab) => boolean;
  openSettings: (section?: SettingsSection, anchor?: string) => boolean;
  /** Opens an address of this page without loading it anew. */
  follow: (address: string) => void;

  /** Absent while the accounts are read, and when there are none. */
  selectedAccountId: string | undefined;
  selectAccount: (accountId: string) => void;

  /** The account whose customers are shown; absent for those of all. */
  customerAccountId: string | undefined;
  filterCustomers: (accountId: string | undefined) => void;

  /** Opens the linking of a number over the whole page: again for the given account, or for a new one. */
  linkAccount: (accountId?: string) => void;
  /** Absent while no number is being linked. */
  linking: { accountId?: string | undefined } | undefined;
  endLinking: () => void;

  /** For a conversation that is known to be in its account's list; `useOpenConversation` is for all others. */
  showConversation: (accountId: string, conversationId: string, messageId?: string) => void;
  request: ConversationRequest;
  /** The chat opened the conversation, or pointed at the message. */
  settleRequest: (part: keyof ConversationRequest) => void;
  showProduct: (productId: string) => void;
  /** The product that the library is to open. */
  requestedProductId: string | undefined;
  /** The library took up the request. */
  settleProduct: () => void;

  /** Opens the quotation workbench over the page: for a customer, on a draft, or empty. */
  openQuotation: (aims?: QuotationAims) => void;
  /** Absent while the workbench is closed; each opening has a name of its own. */
  quotation: { opening: string; aims: QuotationAims } | undefined;
  closeQuotation: () => void;

  /** Opens the guide through the first steps, also after it was finished. */
  openFirstRun: () => void;
  isFirstRunRequested: boolean;
  /** The guide took up the request. */
  settleFirstRun: () => void;

  /** The chat tells which conversation is open, so that the address names it. */
  conversationShown: (accountId: string, conversationId: string) => void;
}

export const ShellContext = createContext<Shell | undefined>(undefined);

export function useShell(): Shell {
  const shell = useContext(ShellContext);
  if (!shell) throw new Error('The shell is required.');
  return shell;
}
