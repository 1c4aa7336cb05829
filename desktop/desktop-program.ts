import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { BackupRefusal } from '../tools/data-safety/backup-error.ts';
import { errorTypeOf } from '../tools/error-code.ts';
import type { InstanceLock } from '../tools/runtime/instance-lock.ts';
import { applicationRoot } from '../tools/runtime/roots.ts';
import { installClipboardFiles } from './clipboard-files.ts';
import { backUpWhenDue, createDataHost, startDelay } from './data-host.ts';
import { findDataRoot, openDataRoot, rememberDataRoot, USER_DATA_FOLDER } from './data-root.ts';
import { createMainWindow, type MainWindow } from './main-window.ts';
import type { DesktopPlatform, DesktopTray } from './platform/platform.ts';
import { programFiles } from './program-files.ts';
import { DesktopServices } from './services.ts';
import { createShellLog } from './shell-log.ts';

/** The uninstaller starts the program with it, to end the running copy. */
const QUIT_ARGUMENT = '--quit-for-uninstall';

export function startDesktop(platform: DesktopPlatform): void {
  new DesktopProgram(platform).run(process.argv);
}

/** The program from its start to its end, whatever desktop framework it runs on. */
class DesktopProgram {
  readonly #platform: DesktopPlatform;
  readonly #startedAt = new Date();
  readonly #userDataFolder: string;
  readonly #log = createShellLog(() => (this.#services?.isPaused ? undefined : this.#dataRoot));
  #dataRoot: string | undefined;
  #lock: InstanceLock | undefined;
  #services: DesktopServices | undefined;
  #main: MainWindow | undefined;
  #tray: DesktopTray | undefined;
  #isQuitting = false;
  #hasStopped = false;
  #stopping: Promise<void> | undefined;

  constructor(platform: DesktopPlatform) {
    this.#platform = platform;
    this.#userDataFolder = join(platform.app.appDataFolder, USER_DATA_FOLDER);
  }

  async run(args: readonly string[]): Promise<void> {
    const { app } = this.#platform;
    try {
      mkdirSync(this.#userDataFolder, { recursive: true });
      app.identify({
        name: 'Quorvel',
        userDataFolder: this.#userDataFolder,
        userModelId: 'com.vorn.connect',
      });
      const isOnlyCopy = await app.takeSingleInstance(args, (others) => this.#noticeSecondStart(others));
      if (!isOnlyCopy || args.includes(QUIT_ARGUMENT)) {
        app.quit();
        return;
      }
      app.onActivate(() => this.#main?.focus());
      app.onQuitRequest(() => this.#decideQuit());
      app.onSessionEnd(() => this.#stop());
      // For a debugging console attached to this process. Neither the page nor the network reaches it.
      Object.assign(globalThis, { desktopDiagnostics: () => this.#describe() });
      await app.ready();
      await this.#start();
    } catch (error) {
      this.#log(`startup failed type=${errorTypeOf(error)}${reasonOf(error)}`);
      await this.#endWith('Quorvel启动失败', startFailureText(error));
    }
  }

  #noticeSecondStart(args: readonly string[]): void {
    if (args.includes(QUIT_ARGUMENT)) {
      this.#platform.app.quit();
      return;
    }
    this.#log('second instance focused existing window');
    this.#main?.focus();
  }

  async #start(): Promise<void> {
    const { app, clipboard } = this.#platform;
    const dataRoot = findDataRoot({
      environment: process.env,
      packaged: app.packaged,
      applicationRoot,
      executable: app.executable,
      userDataFolder: this.#userDataFolder,
      appDataFolder: app.appDataFolder,
    });
    this.#dataRoot = dataRoot;
    await rememberDataRoot(this.#userDataFolder, dataRoot);
    const { environment, lock } = await openDataRoot(dataRoot, (url) => this.#platform.resolveProxy(url));
    this.#lock = lock;

    const services = new DesktopServices({
      environment,
      lock,
      startedAt: this.#startedAt,
      log: this.#log,
      scriptProcess: app.scriptProcess,
      isQuitting: () => this.#isQuitting,
      beforeStart: () => backUpWhenDue({ dataSafety, dataRoot, environment, log: this.#log }),
      onDelay(origin) {
        // Whatever else was loaded in between, the end of the start presents the window again.
        present(origin).catch(() => {
          presented = undefined;
        });
      },
      onFailure: (advice) =>
        this.#endWith('服务已停止', `请退出Quorvel后重新打开。数据仍保存在原 .data 目录。${advice}`),
    });
    this.#services = services;
    const main = createMainWindow(this.#platform, {
      dataRoot,
      webOrigin: () => services.webOrigin,
      isQuitting: () => this.#isQuitting,
      isPaused: () => services.isPaused,
      onFirstHide: () => this.#hintAtTray(),
    });
    this.#main = main;
    let presented: Promise<void> | undefined;
    const present = (origin: string) => (presented ??= main.showClient(origin).then(main.present));
    this.#tray = this.#createTray(main);
    installClipboardFiles(main.window, clipboard, main.isClientOpen);
    const dataSafety = await createDataHost({
      platform: this.#platform,
      window: main.window,
      dataRoot,
      environment: { ...environment },
      pause: () => services.pause(),
      async resume() {
        const origin = await services.resume();
        // The user may stay where unsaved changes are. The data operation has ended all the same.
        if (origin) main.showClient(origin).catch(() => {});
      },
      onProgress: (progress) => services.tellDelay(startDelay(progress)),
      log: this.#log,
    });

    const origin = await services.startServices();
    if (!origin) return;
    try {
      await present(origin);
    } catch (error) {
      // A quit takes the page's server away.
      if (!this.#isQuitting) throw error;
    }
  }

  #createTray(main: MainWindow): DesktopTray {
    return this.#platform.createTray({
      icon: programFiles().icon,
      tooltip: 'Quorvel',
      onClick: main.focus,
      menu: [
        { label: '打开主窗口', run: main.focus },
        { label: '打开连接诊断', run: main.openDiagnostics },
        'separator',
        { label: '退出', run: () => this.#platform.app.quit() },
      ],
    });
  }

  async #describe() {
    const window = this.#main?.window;
    return {
      pid: process.pid,
      apiPid: this.#services?.apiPid,
      apiPort: this.#services?.apiPort,
      webOrigin: this.#services?.webOrigin,
      dataRoot: this.#dataRoot,
      trayBounds: this.#tray?.bounds(),
      isWindowVisible: window?.isVisible(),
      windowBounds: (await window?.placement())?.bounds,
      backgroundThrottling: window?.backgroundThrottling,
    };
  }

  #hintAtTray(): void {
    this.#tray?.showBalloon('Quorvel', '已最小化到托盘，消息仍会接收');
    this.#log('first close tray hint shown');
  }

  async #endWith(title: string, text: string): Promise<void> {
    await this.#platform.dialogs.showError(title, text);
    this.#platform.app.quit();
  }

  /** Whoever asks, and however often: the program ends after its services. */
  #decideQuit(): 'hold' | 'go' {
    if (this.#hasStopped) return 'go';
    this.#stop().then(() => this.#platform.app.quit());
    return 'hold';
  }

  #stop(): Promise<void> {
    this.#isQuitting = true;
    this.#stopping ??= this.#stopAll()
      .catch((error) => this.#log(`stop failed type=${errorTypeOf(error)}`))
      .finally(() => {
        this.#hasStopped = true;
      });
    return this.#stopping;
  }

  async #stopAll(): Promise<void> {
    await this.#main?.save();
    await this.#services?.stopServices();
    await this.#lock?.release();
    this.#log('all owned services stopped');
    this.#tray?.remove();
  }
}

/** For the log that the user is sent to. What can't be parsed is quoted in its error, and may hold a key. */
function reasonOf(error: unknown): string {
  return error instanceof Error && !(error instanceof SyntaxError) ? ` reason=${error.message}` : '';
}

function startFailureText(error: unknown): string {
  const message = error instanceof Error ? error.message : '';
  if (message.startsWith('已在运行')) return `${message}。请先关闭原开发服务，再打开桌面版。`;
  const isForUser = error instanceof BackupRefusal || /^(API |服务未)/.test(message);
  return isForUser ? message : '请检查数据目录的权限，并查看日志 .data/logs/shell.log。';
}
