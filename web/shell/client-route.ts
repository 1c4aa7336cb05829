import { type SettingsSection, sectionOfView, settingsSections } from '../settings/settings-sections.ts';
import { isQuoteTab, type QuoteTab } from '../workbench/quote-tabs.ts';

type Page = 'chat' | 'contacts' | 'customers' | 'quotes' | 'settings';

export type CustomerTab = 'overview' | 'list';

/** What the page shows. It is kept in the address, so that every place can be linked to and gone back to. */
export interface ClientRoute {
  page: Page;
  customerTab: CustomerTab;
  /** The customer whose details stand over the list. */
  customerId?: string | undefined;
  quoteTab: QuoteTab;
  settingsSection: SettingsSection;
  /** A place inside a settings section, without "#"; empty for none. */
  anchor: string;
}

const chat: ClientRoute = {
  page: 'chat',
  customerTab: 'overview',
  quoteTab: 'documents',
  settingsSection: 'accounts',
  anchor: '',
};

/** The section and place that an address of the settings means, older addresses included. */
export function resolveSettingsView(
  view: string,
  hash: string,
): { section: SettingsSection; anchor: string } | undefined {
  const section = sectionOfView(view);
  if (!section) return undefined;
  const anchor = hash.replace(/^#/, '');
  if (anchor === 'models' || anchor === 'ai-endpoint-access') return { section: 'translation', anchor };
  if (view === 'translation-display') return { section, anchor: view };
  if (view === 'sources' || anchor === 'sources') return { section: 'connection', anchor: 'data-sources' };
  if (view === 'network') return { section, anchor: 'network' };
  if (view === 'sending' || anchor === 'send-protection') return { section, anchor: '' };
  return { section, anchor };
}

/** Whatever the address doesn't name is the chat. */
export function parseRoute(url: URL): ClientRoute {
  const view = url.searchParams.get('view') ?? '';
  const settings = resolveSettingsView(view, url.hash);
  if (settings) {
    return { ...chat, page: 'settings', settingsSection: settings.section, anchor: settings.anchor };
  }
  if (view === 'quotes' || view === 'quotations' || isQuoteTab(view)) {
    const quoteTab = [view, url.searchParams.get('tab')].find(isQuoteTab);
    return { ...chat, page: 'quotes', quoteTab: quoteTab ?? chat.quoteTab };
  }
  if (view === 'overview') return { ...chat, page: 'customers' };
  if (view === 'customers') {
    const customerTab = url.searchParams.get('tab') === 'overview' ? 'overview' : 'list';
    return {
      ...chat,
      page: 'customers',
      customerTab,
      customerId: url.searchParams.get('customerId') || undefined,
    };
  }
  return view === 'contacts' ? { ...chat, page: 'contacts' } : chat;
}

/** The address of the route. Parameters that speak of something else stay. */
export function routeUrl(url: URL, route: ClientRoute): URL {
  const next = new URL(url);
  const isSettings = route.page === 'settings';
  next.hash = isSettings ? route.anchor : '';
  next.searchParams.delete('view');
  next.searchParams.delete('tab');
  next.searchParams.delete('customerId');
  if (isSettings) next.searchParams.set('view', settingsSections[route.settingsSection].view);
  else if (route.page !== 'chat') next.searchParams.set('view', route.page);
  if (route.page === 'quotes') next.searchParams.set('tab', route.quoteTab);
  if (route.page === 'customers') {
    next.searchParams.set('tab', route.customerTab);
    if (route.customerId) next.searchParams.set('customerId', route.customerId);
  }
  return next;
}

export function sameRoute(left: ClientRoute, right: ClientRoute): boolean {
  return (
    left.page === right.page &&
    left.customerTab === right.customerTab &&
    left.customerId === right.customerId &&
    left.quoteTab === right.quoteTab &&
    left.settingsSection === right.settingsSection &&
    left.anchor === right.anchor
  );
}
