import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { webBasePath } from '../shared/web-paths.ts';
import { writeFileAtomically } from '../tools/files/atomic-file.ts';
import { installEditingMenu } from './editing-menu.ts';
import type { DesktopPlatform, DesktopWindow } from './platform/platform.ts';
import { programFiles } from './program-files.ts';
import { minimumWindowSize, visibleWindowBounds } from './window-bounds.ts';

export interface MainWindow {
  window: DesktopWindow;
  focus(): void;
  /** Keeps where the window stands for the next start. */
  save(): Promise<void>;
  /** Shows the client when it is first there, or when it has moved to another port. */
  showClient(origin: string): Promise<void>;
  /** Brings the window to the user as it was left. */
  present(): void;
  isClientOpen(): boolean;
  openDiagnostics(): Promise<void>;
}

/** The one window. It never leaves the client, and closing it only hides it in the tray. */
export function createMainWindow(
  platform: DesktopPlatform,
  needs: {
    dataRoot: string;
    /** Nothing while the services are stopped. */
    webOrigin: () => string | undefined;
    isQuitting: () => boolean;
    /** While a data operation replaces the data root, not even the window's place may be written there. */
    isPaused: () => boolean;
    /** Called when the user closes the window for the first time on this computer. */
    onFirstHide: () => void;
  },
): MainWindow {
  const stateFile = join(needs.dataRoot, '.data/desktop/window.json');
  const state = readWindowState(stateFile);
  const workAreas = platform.workAreas();
  let hasPageRefused = false;

  const window = platform.createWindow({
    title: 'Quorvel',
    icon: programFiles().icon,
    bounds: visibleWindowBounds(state.bounds, workAreas),
    minimumSize: minimumWindowSize(workAreas),
    backgroundColor: '#F7F8FA',
    onCloseRequest() {
      if (needs.isQuitting()) return 'close';
      hideInTray();
      return 'keep';
    },
    onNewWindowRequest(url) {
      const isWeb = ['http:', 'https:'].includes(URL.parse(url)?.protocol ?? '');
      if (isWeb) platform.openExternal(url).catch(() => {});
    },
    mayNavigate(url) {
      const origin = needs.webOrigin();
      return origin !== undefined && URL.parse(url)?.origin === origin;
    },
    onUnloadRefused() {
      if (needs.isQuitting()) return 'leave';
      hasPageRefused = true;
      // The user may not see what the question is about.
      focus();
      return 'ask';
    },
    leaveQuestion: {
      message: '当前资料有未保存修改。离开前请先保存；确定放弃修改并离开吗？',
      leaveLabel: '离开',
      stayLabel: '取消',
    },
  });
  installEditingMenu(window);

  function hideInTray(): void {
    const isFirst = state.trayHintShown !== true;
    state.trayHintShown = true;
    save();
    window.hide();
    if (isFirst) needs.onFirstHide();
  }

  async function save(): Promise<void> {
    if (window.isDestroyed() || needs.isPaused()) return;
    try {
      Object.assign(state, await window.placement());
      await writeFileAtomically(stateFile, JSON.stringify(state));
    } catch {}
  }

  function focus(): void {
    window.restoreIfMinimized();
    window.show();
    window.focus();
  }

  return {
    window,
    focus,
    save,
    async showClient(origin) {
      const shown = URL.parse(window.currentUrl());
      if (shown?.origin === origin) return;
      const place = shown?.href.slice(shown.origin.length) ?? '';
      const isClient = place.startsWith(`${webBasePath}/`);
      await window.load(origin + (isClient ? place : `${webBasePath}/`));
    },
    present() {
      if (state.maximized === true) window.maximize();
      focus();
    },
    isClientOpen() {
      const origin = needs.webOrigin();
      return origin !== undefined && window.currentUrl().startsWith(`${origin}${webBasePath}/`);
    },
    async openDiagnostics() {
      const origin = needs.webOrigin();
      if (origin === undefined) return;
      hasPageRefused = false;
      try {
        await window.load(`${origin}${webBasePath}/?view=diagnostics#service-details`);
        focus();
      } catch {
        // A load fails too when the user stays with unsaved changes.
        if (!hasPageRefused) {
          await platform.dialogs.showError('无法打开连接诊断', '本地服务未就绪，请打开主窗口查看。');
        }
      }
    },
  };
}

/** What the file holds beyond our own names stays in it. Without a readable file there is no state. */
function readWindowState(file: string): Record<string, unknown> {
  try {
    const state: unknown = JSON.parse(readFileSync(file, 'utf8'));
    return state instanceof Object && !Array.isArray(state) ? { ...state } : {};
  } catch {
    return {};
  }
}
