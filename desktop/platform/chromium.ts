import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, rmSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { ChromiumWindow } from './chromium-window.ts';
import { DevToolsPipe } from './devtools-pipe.ts';
import { Hand } from './hand.ts';
import type { DesktopApp, DesktopPlatform, TrayOptions, WindowOptions } from './platform.ts';

/** Runs the program in a headless Chromium, with a test in place of the person at the computer. */
export function chromiumPlatform(setup: {
  chromium: string;
  appDataFolder: string;
  /** Where the test finds the `Hand`. */
  handAddress: string;
}): DesktopPlatform {
  const hand = new Hand();
  let userDataFolder = setup.appDataFolder;
  let window: ChromiumWindow | undefined;
  let decideQuit: () => 'hold' | 'go' = () => 'go';

  const app: DesktopApp = {
    packaged: false,
    executable: process.execPath,
    appDataFolder: setup.appDataFolder,
    identify(identity) {
      userDataFolder = identity.userDataFolder;
    },
    async takeSingleInstance(args, onSecondStart) {
      const address = join(userDataFolder, 'instance');
      if (await tellRunningCopy(address, args)) return false;
      await listenForCopies(address, onSecondStart);
      await hand.open(setup.handAddress);
      return true;
    },
    async ready() {},
    onActivate() {},
    onQuitRequest(decide) {
      decideQuit = decide;
    },
    onSessionEnd: (listener) => hand.on('endSession', () => listener().finally(() => process.exit(0))),
    async quit() {
      // As on users' computers, a page that refuses to be left keeps its window, and with it the program.
      if (decideQuit() === 'go' && (await (window?.close() ?? true))) process.exit(0);
    },
    relaunchAfterExit() {
      process.once('exit', () => {
        spawn(process.execPath, process.argv.slice(1), { detached: true, stdio: 'ignore' }).unref();
      });
    },
    scriptProcess: (environment) => ({ executable: process.execPath, environment }),
  };

  function createWindow(options: WindowOptions): ChromiumWindow {
    const opened = new ChromiumWindow(options, startBrowser(setup.chromium, userDataFolder), hand);
    hand.on('closeWindow', () => opened.close());
    hand.on('evaluate', ({ call, expression }) => {
      opened.evaluate(expression).then(
        (value) => hand.show({ show: 'evaluated', call, value }),
        (error) => hand.show({ show: 'evaluated', call, failure: String(error) }),
      );
    });
    window = opened;
    return opened;
  }

  return {
    app,
    dialogs: {
      showError: async (title, text) => void (await hand.ask('error', title, text)),
      chooseFolder: async ({ title }) => chosenPath(await hand.ask('folder', title)),
      chooseFile: async ({ title }) => chosenPath(await hand.ask('file', title)),
    },
    clipboard: copiedFiles(hand),
    workAreas: () => [{ x: 0, y: 0, width: 1600, height: 1000 }],
    resolveProxy: async () => 'DIRECT',
    openExternal: async (url) => hand.show({ show: 'browser', url }),
    async openFolder(folder) {
      if (!existsSync(folder)) throw new Error('No such folder');
      hand.show({ show: 'fileManager', folder });
    },
    createWindow,
    createTray: (options) => createTray(options, hand),
  };
}

function startBrowser(executable: string, userDataFolder: string): DevToolsPipe {
  const browser = spawn(
    executable,
    [
      '--headless',
      '--remote-debugging-pipe',
      '--no-startup-window',
      '--no-first-run',
      '--screen-info={1600x1000}',
      '--lang=zh-CN',
      '--disable-dev-shm-usage',
      // All traffic stays on this computer.
      '--host-resolver-rules=MAP * ~NOTFOUND, EXCLUDE 127.0.0.1, EXCLUDE localhost',
      `--user-data-dir=${join(userDataFolder, 'browser')}`,
      // The browser refuses its sandbox to root.
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    ],
    { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] },
  );
  process.once('exit', () => browser.kill('SIGKILL'));
  return new DevToolsPipe(browser);
}

/** False when there is no running copy. A killed one leaves its address behind. */
async function tellRunningCopy(address: string, args: readonly string[]): Promise<boolean> {
  try {
    const copy = connect(address);
    await once(copy, 'connect');
    copy.end(JSON.stringify(args));
    await once(copy.resume(), 'close');
    return true;
  } catch {
    rmSync(address, { force: true });
    return false;
  }
}

async function listenForCopies(address: string, onSecondStart: (args: string[]) => void): Promise<void> {
  const server = createServer(async (copy) => onSecondStart(JSON.parse(await text(copy))));
  await once(server.listen(address).unref(), 'listening');
}

function chosenPath(answer: unknown): string | null {
  return typeof answer === 'string' ? answer : null;
}

function copiedFiles(hand: Hand) {
  let copied: string[] = [];
  hand.on('copyFiles', ({ paths }) => {
    copied = paths;
  });
  return { hasFiles: async () => copied.length > 0, paths: async () => copied };
}

function createTray({ tooltip, menu, onClick }: TrayOptions, hand: Hand) {
  const items = menu.filter((item) => item !== 'separator');
  hand.show({ show: 'tray', tooltip, labels: items.map((item) => item.label) });
  hand.on('clickTray', onClick);
  hand.on('chooseTray', ({ label }) => items.find((item) => item.label === label)?.run());
  return {
    showBalloon: (title: string, text: string) => hand.show({ show: 'balloon', title, text }),
    bounds: () => ({ x: 0, y: 0, width: 16, height: 16 }),
    remove: () => {},
  };
}
