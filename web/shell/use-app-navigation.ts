import { useEffect, useState, useSyncExternalStore } from 'react';
import { beforeNavigationEvent } from '../ui/use-unsaved-changes-guard.ts';
import { type ClientRoute, parseRoute, routeUrl, sameRoute } from './client-route.ts';

interface EntryState {
  /** How many steps the entry lies behind the one on which the page was opened. */
  vornNavigationIndex?: number;
}

const currentUrl = () => new URL(location.href);
const entryState = () => (history.state ?? {}) as EntryState;

/** Asks everyone on the page whether it may be left, and says whether it may. */
export function requestNavigation(): boolean {
  return window.dispatchEvent(new Event(beforeNavigationEvent, { cancelable: true }));
}

/** Keeps the route and the browser's history in step. */
class AppNavigation {
  #route = parseRoute(currentUrl());
  #index = entryState().vornNavigationIndex ?? 0;
  /** The user went back but stays: the history is on its way to where it was. */
  #isReturning = false;
  #onChange = () => {};

  readonly route = () => this.#route;

  readonly subscribe = (onChange: () => void): (() => void) => {
    this.#onChange = onChange;
    return () => {
      this.#onChange = () => {};
    };
  };

  /** Says whether the user agreed to go. */
  readonly navigate = (route: ClientRoute): boolean => {
    if (this.#isReturning || !this.#mayLeaveFor(route)) return false;
    const address = routeUrl(currentUrl(), route);
    if (address.href !== location.href) this.#push(address);
    this.#commit(route);
    return true;
  };

  /** Opens an address of this page, as a link would. */
  readonly follow = (address: string): void => {
    const target = new URL(address, location.href);
    const route = parseRoute(target);
    if (this.#isReturning || !this.#mayLeaveFor(route)) return;
    // The open chat stays in the address, where a reload finds it, unless the link names another.
    const next = routeUrl(currentUrl(), route);
    for (const [name, value] of target.searchParams) next.searchParams.set(name, value);
    this.#push(next);
    this.#commit(route);
    // Whoever reads the rest of the address does so as after a step through the history.
    window.dispatchEvent(new PopStateEvent('popstate', { state: history.state }));
  };

  /** The browser changed the address: by its buttons, or by a link to a place in the page. */
  readonly readAddress = (): void => {
    // An entry without a number is a new one.
    const index = entryState().vornNavigationIndex ?? this.#index + 1;
    if (this.#isReturning) {
      if (index === this.#index) this.#isReturning = false;
      return;
    }
    const route = parseRoute(currentUrl());
    if (!this.#mayLeaveFor(route)) {
      const steps = this.#index - index;
      this.#isReturning = steps !== 0;
      if (this.#isReturning) history.go(steps);
      return;
    }
    this.#index = index;
    history.replaceState({ ...entryState(), vornNavigationIndex: index }, '', routeUrl(currentUrl(), route));
    this.#commit(route);
  };

  #mayLeaveFor(route: ClientRoute): boolean {
    return sameRoute(route, this.#route) || requestNavigation();
  }

  #push(address: URL): void {
    this.#index += 1;
    history.pushState({ vornNavigationIndex: this.#index }, '', address);
  }

  #commit(route: ClientRoute): void {
    if (sameRoute(route, this.#route)) return;
    this.#route = route;
    this.#onChange();
  }
}

/** Used once, by the shell. */
export function useAppNavigation() {
  const [navigation] = useState(() => new AppNavigation());
  const route = useSyncExternalStore(navigation.subscribe, navigation.route);

  useEffect(() => {
    // The entry that the page was opened on gets its number and its address in the usual form.
    history.replaceState({ vornNavigationIndex: 0, ...entryState() }, '');
    navigation.readAddress();
    window.addEventListener('popstate', navigation.readAddress);
    window.addEventListener('hashchange', navigation.readAddress);
    return () => {
      window.removeEventListener('popstate', navigation.readAddress);
      window.removeEventListener('hashchange', navigation.readAddress);
    };
  }, [navigation]);

  return { route, navigate: navigation.navigate, follow: navigation.follow };
}
