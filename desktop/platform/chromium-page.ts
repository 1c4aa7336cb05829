import { exposePageBridges } from '../page-bridges.ts';

// The bridge script of the Chromium window: built into one file, it runs in every page before the page's own code.

declare const window: EventTarget & { top: unknown };
declare const XMLHttpRequest: new () => {
  responseText: string;
  open(method: string, address: string, isAsync: boolean): void;
  send(): void;
};

/** No request to such an address reaches the network: the DevTools protocol hands it to the main process. */
const address = (channel: string) => `/quendral/~desktop/${channel}`;

if (window.top === window) {
  exposePageBridges({
    expose: (name, bridge) => Object.defineProperty(window, name, { value: Object.freeze(bridge) }),
    async request(channel, input = null) {
      const answer = await fetch(address(channel), { method: 'POST', body: JSON.stringify(input) });
      return JSON.parse(await answer.text(), (_name, value) =>
        value?.base64 === undefined
          ? value
          : Uint8Array.from(atob(value.base64), (char) => char.charCodeAt(0)),
      );
    },
    requestNow(channel) {
      const call = new XMLHttpRequest();
      call.open('POST', address(channel), false);
      call.send();
      return JSON.parse(call.responseText);
    },
    listen(event, listener) {
      const relay = (news: Event) => listener((news as CustomEvent).detail);
      window.addEventListener(`desktop:${event}`, relay);
      return () => window.removeEventListener(`desktop:${event}`, relay);
    },
  });
}
