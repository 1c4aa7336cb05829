import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { applicationRoot } from '../../tools/runtime/roots.ts';
import type { DevToolsPipe, DevToolsSession } from './devtools-pipe.ts';
import type { Hand } from './hand.ts';
import type { BridgeSender, DesktopWindow, PageBridge, Rect, WindowOptions } from './platform.ts';

/** Requests of the page below this path never reach the network: they are for the main process. */
const BRIDGE_PATH = '/quendral/~desktop/';

interface OpenWindow {
  browser: DevToolsSession;
  page: DevToolsSession;
  /** Also the id of the page's main frame. */
  targetId: string;
  windowId: number;
}

/** A window of a headless Chromium. Its page is hidden, shown and focused as it would be on a screen. */
export class ChromiumWindow implements DesktopWindow {
  readonly backgroundThrottling = false;
  readonly bridge: PageBridge = {
    answer: (channel, handler) => this.#answers.set(channel, handler),
    answerNow: (channel, handler) => this.#answers.set(channel, handler),
    emit: (event, payload) => {
      const [name, news] = [JSON.stringify(`desktop:${event}`), JSON.stringify({ detail: payload })];
      this.evaluate(`void dispatchEvent(new CustomEvent(${name}, ${news}))`).catch(() => {});
    },
  };

  readonly #options: WindowOptions;
  readonly #hand: Hand;
  readonly #opened: Promise<OpenWindow>;
  readonly #answers = new Map<string, (sender: BridgeSender, input: unknown) => Promise<unknown>>();
  readonly #closed = Promise.withResolvers<true>();
  #kept = Promise.withResolvers<false>();
  #usualBounds: Rect;
  #url = '';
  #requestedUrl = '';
  #isVisible = false;
  #isMaximized = false;
  #isDestroyed = false;

  constructor(options: WindowOptions, tools: DevToolsPipe, hand: Hand) {
    this.#options = options;
    this.#hand = hand;
    this.#usualBounds = { x: 0, y: 0, ...options.bounds };
    this.#opened = this.#open(tools);
  }

  async load(url: string): Promise<void> {
    const { page } = await this.#opened;
    this.#requestedUrl = url;
    const loaded = new Promise((resolve) => page.once('Page.loadEventFired', resolve));
    const { errorText, loaderId } = await page.send('Page.navigate', { url });
    if (errorText) throw new Error(errorText);
    // A change of the hash alone loads nothing.
    if (loaderId) await loaded;
  }

  /** False when the program, the page or the user keeps it open. */
  async close(): Promise<boolean> {
    if (this.#isDestroyed) return true;
    if (this.#options.onCloseRequest() === 'keep') return false;
    const { page } = await this.#opened;
    this.#kept = Promise.withResolvers();
    await page.send('Page.close');
    return Promise.race([this.#closed.promise, this.#kept.promise]);
  }

  /** Runs in the page as if the user had just clicked there. */
  async evaluate(expression: string): Promise<unknown> {
    const { page } = await this.#opened;
    const { result, exceptionDetails } = await page.send('Runtime.evaluate', {
      expression,
      userGesture: true,
      awaitPromise: true,
      returnByValue: true,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  }

  async placement(): Promise<{ bounds: Rect; maximized: boolean }> {
    const { browser, targetId } = await this.#opened;
    const { bounds } = await browser.send('Browser.getWindowForTarget', { targetId });
    if (!this.#isMaximized) {
      const { left: x = 0, top: y = 0, width = 0, height = 0 } = bounds;
      this.#usualBounds = { x, y, width, height };
    }
    return { bounds: this.#usualBounds, maximized: this.#isMaximized };
  }

  currentUrl(): string {
    return this.#url;
  }

  isVisible(): boolean {
    return this.#isVisible;
  }

  isDestroyed(): boolean {
    return this.#isDestroyed;
  }

  show(): void {
    this.#isVisible = true;
    this.#changeState(this.#isMaximized ? 'maximized' : 'normal');
  }

  hide(): void {
    this.#isVisible = false;
    this.#changeState('minimized');
  }

  maximize(): void {
    this.#isMaximized = true;
    this.show();
  }

  focus(): void {
    this.#opened.then(({ page }) => page.send('Page.bringToFront')).catch(() => {});
  }

  /** Only `hide` minimises this window, and its browser brings editing keys of its own. */
  restoreIfMinimized(): void {}
  setEditMenu(): void {}

  #changeState(windowState: 'normal' | 'minimized' | 'maximized'): void {
    const visible = this.#isVisible;
    this.#opened
      .then(({ browser, windowId }) =>
        browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState } }),
      )
      .then(() => this.#hand.show({ show: 'window', visible }))
      .catch(() => {});
  }

  async #open(tools: DevToolsPipe): Promise<OpenWindow> {
    const browser = tools.session();
    const { width, height, x: left, y: top } = this.#options.bounds;
    const size = { width, height, ...(left === undefined || top === undefined ? {} : { left, top }) };
    const { targetId } = await browser.send('Target.createTarget', {
      url: 'about:blank',
      newWindow: true,
      ...size,
    });
    const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true });
    const { windowId } = await browser.send('Browser.getWindowForTarget', { targetId });
    const opened = { browser, page: tools.session(sessionId), targetId, windowId };
    await this.#watchWindow(opened);
    await this.#watchPage(opened);
    return opened;
  }

  async #watchWindow({ browser, targetId, windowId }: OpenWindow): Promise<void> {
    browser.on('Target.targetDestroyed', (target) => {
      if (target.targetId !== targetId) return;
      this.#isDestroyed = true;
      this.#closed.resolve(true);
    });
    browser.on('Target.targetCreated', ({ targetInfo: further }) => {
      const isWindow = further.type === 'page' && further.targetId !== targetId;
      if (isWindow) browser.send('Target.closeTarget', { targetId: further.targetId }).catch(() => {});
    });
    await browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'minimized' } });
    await browser.send('Target.setDiscoverTargets', { discover: true });
  }

  async #watchPage({ page, targetId }: OpenWindow): Promise<void> {
    page.on('Page.windowOpen', ({ url }) => this.#options.onNewWindowRequest(url));
    page.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id === targetId) this.#url = `${frame.url}${frame.urlFragment ?? ''}`;
    });
    page.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId === targetId) this.#url = url;
    });
    page.on('Page.javascriptDialogOpening', async ({ type, message }) => {
      const accept = type === 'beforeunload' ? await this.#mayLeave() : await this.#hand.ask('page', message);
      await page.send('Page.handleJavaScriptDialog', { accept: accept === true });
      if (!accept) this.#kept.resolve(false);
    });
    page.on('Fetch.requestPaused', async ({ requestId, request, frameId, resourceType }) => {
      const isMainPage = frameId === targetId;
      const [, channel] = request.url.split(BRIDGE_PATH);
      if (channel !== undefined) {
        const body = await this.#answer(channel, { isMainPage }, request.postData);
        await page.send('Fetch.fulfillRequest', { requestId, responseCode: 200, body });
      } else if (isMainPage && resourceType === 'Document' && !this.#mayLoad(request.url)) {
        await page.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
      } else {
        await page.send('Fetch.continueRequest', { requestId });
      }
    });
    await page.send('Page.enable');
    const source = readFileSync(join(applicationRoot, 'dist/desktop/chromium-page.js'), 'utf8');
    await page.send('Page.addScriptToEvaluateOnNewDocument', { source });
    await page.send('Fetch.enable', {
      patterns: [{ urlPattern: `*${BRIDGE_PATH}*` }, { urlPattern: '*', resourceType: 'Document' }],
    });
  }

  async #mayLeave(): Promise<unknown> {
    const { leaveQuestion, onUnloadRefused } = this.#options;
    return onUnloadRefused() === 'leave' || this.#hand.ask('leave', leaveQuestion.message);
  }

  #mayLoad(url: string): boolean {
    return url === this.#requestedUrl || this.#options.mayNavigate(url);
  }

  /** The answer as JSON, with files in Base64, and all of it once more as the protocol wants bodies. */
  async #answer(channel: string, sender: BridgeSender, input = 'null'): Promise<string> {
    const answer = await this.#answers.get(channel)?.(sender, JSON.parse(input));
    const text = JSON.stringify(answer ?? null, (_name, value) =>
      value instanceof Uint8Array ? { base64: Buffer.from(value).toString('base64') } : value,
    );
    return Buffer.from(text).toString('base64');
  }
}
