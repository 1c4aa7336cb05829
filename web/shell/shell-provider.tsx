import { type ReactNode, useEffect, useMemo, useRef, useState } from 'react';
import { useAccounts } from '../api/queries.ts';
import type { ClientRoute } from './client-route.ts';
import { type ConversationRequest, type Shell, ShellContext } from './shell-context.ts';
import { useAppNavigation } from './use-app-navigation.ts';

/** Holds what the whole page shares: where the user is, with which account, and what the chat is to open. */
export function ShellProvider({ children }: { children: ReactNode }) {
  const { route, navigate, follow } = useAppNavigation();
  const { data: accounts } = useAccounts();
  const [selectedAccountId, selectAccount] = useState(() => addressed('accountId'));
  const [request, setRequest] = useState<ConversationRequest>(() => ({
    conversationId: addressed('conversationId'),
  }));
  const [requestedProductId, setRequestedProductId] = useState<string>();
  const [quotation, setQuotation] = useState<Shell['quotation']>();
  const [customerAccountId, filterCustomers] = useState<string>();
  const [isFirstRunRequested, setFirstRunRequested] = useState(false);
  const [linking, setLinking] = useState<Shell['linking']>();
  const shownConversation = useRef<string>(undefined);

  if (customerAccountId && accounts && !accounts.some(({ id }) => id === customerAccountId)) {
    filterCustomers(undefined);
  }
  if (accounts && !accounts.some(({ id }) => id === selectedAccountId)) {
    const first = accounts.find(({ status }) => status === 'connected') ?? accounts[0];
    if (first?.id !== selectedAccountId) selectAccount(first?.id);
  }

  useEffect(() => {
    function readAddress() {
      const accountId = addressed('accountId');
      const conversationId = addressed('conversationId');
      if (accountId) selectAccount(accountId);
      if (conversationId && conversationId !== shownConversation.current) setRequest({ conversationId });
    }
    window.addEventListener('popstate', readAddress);
    return () => window.removeEventListener('popstate', readAddress);
  }, []);

  const shell = useMemo<Shell>(() => {
    function leaveFor(next: ClientRoute): boolean {
      setLinking(undefined);
      return navigate(next);
    }
    const goTo = (page: 'chat' | 'contacts') =>
      leaveFor({ ...route, page, customerId: undefined, anchor: '' });
    const openQuotes = (quoteTab = route.quoteTab) =>
      leaveFor({ ...route, page: 'quotes', customerId: undefined, quoteTab, anchor: '' });
    return {
      route,
      openPage: goTo,
      openCustomers(customerTab = 'overview', customerId) {
        leaveFor({ ...route, page: 'customers', customerTab, customerId, anchor: '' });
      },
      openQuotes,
      openSettings: (settingsSection = 'accounts', anchor = '') =>
        leaveFor({ ...route, page: 'settings', customerId: undefined, settingsSection, anchor }),
      follow,
      selectedAccountId,
      selectAccount,
      customerAccountId,
      filterCustomers,
      linkAccount: (accountId) => setLinking({ accountId }),
      linking,
      endLinking: () => setLinking(undefined),
      showConversation(accountId, conversationId, messageId) {
        if (!goTo('chat')) return;
        selectAccount(accountId);
        setRequest({ conversationId, messageId });
        address(accountId, conversationId);
      },
      request,
      settleRequest: (part) => setRequest((current) => ({ ...current, [part]: undefined })),
      requestedProductId,
      showProduct(productId) {
        if (openQuotes('products')) setRequestedProductId(productId);
      },
      settleProduct: () => setRequestedProductId(undefined),
      openQuotation: (aims = {}) => setQuotation({ opening: crypto.randomUUID(), aims }),
      quotation,
      closeQuotation: () => setQuotation(undefined),
      openFirstRun: () => setFirstRunRequested(goTo('chat')),
      isFirstRunRequested,
      settleFirstRun: () => setFirstRunRequested(false),
      conversationShown(accountId, conversationId) {
        shownConversation.current = conversationId;
        if (!addressed('view')) address(accountId, conversationId);
      },
    };
  }, [
    route,
    navigate,
    follow,
    selectedAccountId,
    customerAccountId,
    request,
    requestedProductId,
    quotation,
    linking,
    isFirstRunRequested,
  ]);

  return <ShellContext value={shell}>{children}</ShellContext>;
}

function addressed(parameter: string): string | undefined {
  return new URL(location.href).searchParams.get(parameter) ?? undefined;
}

/** Names the open conversation in the address, where a reload finds it. */
function address(accountId: string, conversationId: string): void {
  const url = new URL(location.href);
  url.searchParams.set('accountId', accountId);
  url.searchParams.set('conversationId', conversationId);
  history.replaceState(history.state, '', url);
}
