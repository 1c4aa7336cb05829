import { join } from 'node:path';
import {
  app,
  BrowserWindow,
  clipboard,
  dialog,
  type IpcMainEvent,
  type IpcMainInvokeEvent,
  ipcMain,
  Menu,
  type MenuItemConstructorOptions,
  screen,
  session,
  shell,
  Tray,
} from 'electron';
import { applicationRoot } from '../../tools/runtime/roots.ts';
import { windowsClipboardPaths } from '../clipboard-files.ts';
import type { DesktopPlatform, DesktopWindow, TrayOptions, WindowOptions } from './platform.ts';

// The build machines have no Electron, so this file is checked by types alone: it only passes on and decides nothing.

export const electronPlatform: DesktopPlatform = {
  app: {
    packaged: app.isPackaged,
    executable: app.getPath('exe'),
    appDataFolder: app.getPath('appData'),
    identify({ name, userDataFolder, userModelId }) {
      app.setName(name);
      app.setPath('userData', userDataFolder);
      app.setAppUserModelId(userModelId);
    },
    async takeSingleInstance(args, onSecondStart) {
      // The framework may reorder the plain argument list on its way.
      app.on('second-instance', (_event, _argv, _folder, data) => onSecondStart(data as string[]));
      return app.requestSingleInstanceLock(args);
    },
    ready: () => app.whenReady(),
    onActivate: (listener) => void app.on('activate', listener),
    onQuitRequest(decide) {
      app.on('before-quit', (event) => {
        if (decide() === 'hold') event.preventDefault();
      });
      // Without a listener the program would end with its window.
      app.on('window-all-closed', () => {});
    },
    onSessionEnd(listener) {
      app.on('browser-window-created', (_event, window) => {
        window.on('query-session-end', (event) => {
          event.preventDefault();
          listener().finally(() => app.exit());
        });
      });
    },
    quit: () => app.quit(),
    relaunchAfterExit() {
      // A portable copy unpacks itself to a temporary folder, which goes when it ends.
      const execPath = process.env.PORTABLE_EXECUTABLE_FILE;
      app.relaunch(execPath ? { execPath } : {});
    },
    scriptProcess: (environment) => ({
      // A copy that runs from its sources is given a Node that reads TypeScript.
      executable: process.env.VORN_SOURCE_NODE ?? process.execPath,
      environment: { ...environment, ELECTRON_RUN_AS_NODE: '1' },
    }),
  },
  dialogs: {
    showError: async (title, text) => dialog.showErrorBox(title, text),
    async chooseFolder({ title }) {
      const { filePaths } = await dialog.showOpenDialog({ title, properties: ['openDirectory'] });
      return filePaths[0] ?? null;
    },
    async chooseFile({ title, filterName, extensions }) {
      const filters = [{ name: filterName, extensions: [...extensions] }];
      const { filePaths } = await dialog.showOpenDialog({ title, properties: ['openFile'], filters });
      return filePaths[0] ?? null;
    },
  },
  clipboard: {
    hasFiles: async () =>
      process.platform === 'win32' && clipboard.has('electron application/osclipboard;format="FileNameW"'),
    paths: windowsClipboardPaths,
  },
  workAreas() {
    const main = screen.getPrimaryDisplay();
    const others = screen.getAllDisplays().filter(({ id }) => id !== main.id);
    return [main, ...others].map((display) => display.workArea);
  },
  resolveProxy: (url) => session.defaultSession.resolveProxy(url),
  openExternal: (url) => shell.openExternal(url),
  async openFolder(path) {
    const failure = await shell.openPath(path);
    if (failure) throw new Error(failure);
  },
  createWindow,
  createTray,
};

function createWindow(options: WindowOptions): DesktopWindow {
  const window = new BrowserWindow({
    ...options.bounds,
    title: options.title,
    icon: options.icon,
    backgroundColor: options.backgroundColor,
    minWidth: options.minimumSize.width,
    minHeight: options.minimumSize.height,
    show: false,
    webPreferences: {
      preload: join(applicationRoot, 'dist/desktop/electron-preload.cjs'),
      sandbox: true,
      contextIsolation: true,
      nodeIntegration: false,
      backgroundThrottling: false,
    },
  });
  const page = window.webContents;
  window.on('page-title-updated', (event) => event.preventDefault());
  window.on('close', (event) => {
    if (options.onCloseRequest() === 'keep') event.preventDefault();
  });
  page.setWindowOpenHandler(({ url }) => {
    options.onNewWindowRequest(url);
    return { action: 'deny' };
  });
  page.on('will-navigate', (event) => {
    if (!options.mayNavigate(event.url)) event.preventDefault();
  });
  page.on('will-redirect', (event) => {
    if (event.isMainFrame && !options.mayNavigate(event.url)) event.preventDefault();
  });
  page.on('will-prevent-unload', (event) => {
    if (options.onUnloadRefused() === 'leave' || mayLeave(window, options)) event.preventDefault();
  });
  // Two objects may stand for the same frame. Only the page's own has no parent.
  const senderOf = (event: IpcMainInvokeEvent | IpcMainEvent) => ({
    isMainPage: event.sender === page && event.senderFrame?.parent === null,
  });
  return {
    bridge: {
      answer: (channel, handler) =>
        ipcMain.handle(channel, (event, input: unknown) => handler(senderOf(event), input)),
      answerNow: (channel, handler) =>
        ipcMain.on(channel, async (event) => {
          event.returnValue = await handler(senderOf(event));
        }),
      emit: (event, payload) => page.isDestroyed() || page.send(event, payload),
    },
    backgroundThrottling: page.getBackgroundThrottling(),
    setEditMenu({ label, items }) {
      const submenu = items.map(
        (item): MenuItemConstructorOptions =>
          item === 'separator' ? { type: 'separator' } : { label: item.label, role: item.command },
      );
      Menu.setApplicationMenu(Menu.buildFromTemplate([{ label, submenu }]));
      window.setMenuBarVisibility(false);
      page.on('context-menu', (_event, { isEditable }) => {
        if (isEditable) Menu.buildFromTemplate(submenu).popup({ window });
      });
    },
    load: (url) => window.loadURL(url),
    currentUrl: () => page.getURL(),
    restoreIfMinimized: () => {
      if (window.isMinimized()) window.restore();
    },
    show: () => window.show(),
    focus: () => window.focus(),
    hide: () => window.hide(),
    maximize: () => window.maximize(),
    isVisible: () => window.isVisible(),
    isDestroyed: () => window.isDestroyed(),
    placement: async () => ({ bounds: window.getNormalBounds(), maximized: window.isMaximized() }),
  };
}

function mayLeave(window: BrowserWindow, { leaveQuestion }: WindowOptions): boolean {
  const { message, leaveLabel, stayLabel } = leaveQuestion;
  const buttons = [leaveLabel, stayLabel];
  return dialog.showMessageBoxSync(window, { message, buttons, defaultId: 1, cancelId: 1 }) === 0;
}

function createTray({ icon, tooltip, menu, onClick }: TrayOptions) {
  const tray = new Tray(icon);
  tray.setToolTip(tooltip);
  const items = menu.map((item) =>
    item === 'separator' ? { type: 'separator' as const } : { label: item.label, click: () => item.run() },
  );
  tray.setContextMenu(Menu.buildFromTemplate(items));
  tray.on('click', onClick);
  tray.on('double-click', onClick);
  return {
    showBalloon: (title: string, content: string) =>
      tray.displayBalloon({ title, content, iconType: 'info' }),
    bounds: () => tray.getBounds(),
    remove: () => tray.destroy(),
  };
}
