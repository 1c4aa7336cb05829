import { EventEmitter, once } from 'node:events';
import { existsSync } from 'node:fs';
import { registerHooks } from 'node:module';

// Electron as its documentation describes it, as far as the desktop program uses it. Started as a program, this file runs
// the build for users on it, does what a user and a foreign frame might do, and prints what came of it.

const place = process.env.VORN_DATA_ROOT ?? '';
const windows = new Set<BrowserWindow>();

class Notice {
  isPrevented = false;
  preventDefault() {
    this.isPrevented = true;
  }
}

/** Whether a listener has prevented what the event announces. */
function isPrevented(emitter: EventEmitter, event: string, details = {}): boolean {
  const notice = Object.assign(new Notice(), details);
  emitter.emit(event, notice);
  return notice.isPrevented;
}

class App extends EventEmitter {
  isPackaged = false;
  #userData = '';
  getPath = () => `${place}/application-data`;
  setName() {}
  setAppUserModelId() {}
  setPath(_name: string, path: string) {
    if (!existsSync(path)) throw new Error('Failed to set path');
    this.#userData = path;
  }
  requestSingleInstanceLock = () => this.#userData !== '';
  async whenReady() {}
  quit() {
    if (isPrevented(this, 'before-quit')) return;
    for (const window of windows) window.close();
    if (windows.size === 0) process.exit();
  }
}

class WebContents extends EventEmitter {
  url = '';
  isDirty = false;
  openWindow = (_details: { url: string }) => ({});
  setWindowOpenHandler(handler: WebContents['openWindow']) {
    this.openWindow = handler;
  }
  getURL = () => this.url;
  getBackgroundThrottling() {}
}

export class BrowserWindow extends EventEmitter {
  webContents = new WebContents();
  isShown = false;
  constructor() {
    super();
    windows.add(this);
    app.emit('browser-window-created', {}, this);
  }
  async loadURL(url: string) {
    if (!(await fetch(url)).ok) throw new Error('ERR_FAILED');
    this.webContents.url = url;
  }
  close() {
    if (isPrevented(this, 'close')) return;
    if (this.webContents.isDirty && !isPrevented(this.webContents, 'will-prevent-unload')) return;
    windows.delete(this);
  }
  show() {
    this.isShown = true;
    app.emit('shown', this);
  }
  hide() {
    this.isShown = false;
  }
  focus() {}
  setMenuBarVisibility() {}
  isMinimized() {}
  isMaximized = () => false;
  isDestroyed = () => !windows.has(this);
  getNormalBounds = () => ({ x: 0, y: 0, width: 1280, height: 860 });
}

export class Tray extends EventEmitter {
  setToolTip() {}
  setContextMenu() {}
  displayBalloon() {}
  destroy() {}
}

export const app = new App();
export const ipcMain = Object.assign(new EventEmitter(), {
  handle: (channel: string, answer: () => unknown) => answers.set(channel, answer),
});
export const Menu = { setApplicationMenu() {}, buildFromTemplate() {} };
export const dialog = { showErrorBox: (...texts: string[]) => console.log(...texts) };
const display = { id: 1, workArea: { x: 0, y: 0, width: 1600, height: 1000 } };
export const screen = { getPrimaryDisplay: () => display, getAllDisplays: () => [display] };
export const session = { defaultSession: { resolveProxy: async () => 'DIRECT' } };
export const shell = {};
export const clipboard = {};
const answers = new Map<string, (event: object) => unknown>();

if (import.meta.main) {
  registerHooks({
    resolve: (name, context, next) =>
      name === 'electron' ? { url: import.meta.url, shortCircuit: true } : next(name, context),
  });
  use().catch(console.log);
}

async function use(): Promise<void> {
  const shown = once(app, 'shown');
  await import(import.meta.resolve('../../dist/desktop/start-electron.js'));
  const [window]: BrowserWindow[] = await shown;
  if (!window) return;
  const { webContents: page } = window;
  const status = (sender: object, senderFrame: object) =>
    answers.get('data:status')?.({ sender, senderFrame });
  const mayGoTo = (url: string) => !isPrevented(page, 'will-navigate', { url });
  window.close();
  console.log(
    JSON.stringify({
      client: new URL(page.url).pathname,
      page: Object.keys((await status(page, { parent: null })) ?? {}).includes('records'),
      frame: await status(page, { parent: {} }),
      otherWindow: await status({}, { parent: null }),
      ownLink: mayGoTo(new URL('/x', page.url).href),
      foreignLink: mayGoTo('https://a.invalid/'),
      newWindow: page.openWindow({ url: 'file:///etc' }),
      closed: { isShown: window.isShown, isOpen: windows.size === 1 },
    }),
  );
  page.isDirty = true;
  app.quit();
}
