/**
 * Everything the program asks of the desktop framework. Users run it on Electron; the second implementation shows the
 * same program in a Chromium window, for development and tests.
 */
export interface DesktopPlatform {
  readonly app: DesktopApp;
  readonly dialogs: DesktopDialogs;
  readonly clipboard: CopiedFiles;
  /** Work areas of all displays (screens without task bars), that of the main one first. */
  workAreas(): Rect[];
  /** The system's proxy rule for an address, such as "PROXY 127.0.0.1:7890; DIRECT". */
  resolveProxy(url: string): Promise<string>;
  openExternal(url: string): Promise<void>;
  /** Opens a folder in the system's file manager; rejects when it cannot. */
  openFolder(path: string): Promise<void>;
  createWindow(options: WindowOptions): DesktopWindow;
  createTray(options: TrayOptions): DesktopTray;
}

export interface Rect {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface DesktopApp {
  /** False when it runs from its sources. */
  readonly packaged: boolean;
  readonly executable: string;
  /** The system's folder for the application data of this user. */
  readonly appDataFolder: string;
  /** Comes before everything else: the lock of `takeSingleInstance` lies in the user-data folder, which must exist. */
  identify(identity: { name: string; userDataFolder: string; userModelId: string }): void;
  /** False when another copy runs for this user. It has been told our arguments then. */
  takeSingleInstance(
    args: readonly string[],
    onSecondStart: (args: readonly string[]) => void,
  ): Promise<boolean>;
  ready(): Promise<void>;
  onActivate(listener: () => void): void;
  /** Every request to quit passes here: "hold" keeps the program running for now, "go" closes the window and ends it. */
  onQuitRequest(decide: () => 'hold' | 'go'): void;
  /** The operating system ends the user's session; it waits for the promise as long as it allows. */
  onSessionEnd(listener: () => Promise<void>): void;
  quit(): void;
  /** Starts a new copy once this one has ended; the caller quits. */
  relaunchAfterExit(): void;
  /** How to start one of the program's scripts as a process without a window. */
  scriptProcess(environment: NodeJS.ProcessEnv): { executable: string; environment: NodeJS.ProcessEnv };
}

interface DesktopDialogs {
  /** Resolves when the user has closed the box. */
  showError(title: string, text: string): Promise<void>;
  /** Null when the user chose none. */
  chooseFolder(options: { title: string }): Promise<string | null>;
  chooseFile(options: {
    title: string;
    filterName: string;
    extensions: readonly string[];
  }): Promise<string | null>;
}

/** Files that the user copied in the system's file manager. */
export interface CopiedFiles {
  /** The page stands still meanwhile, so it never touches the files. */
  hasFiles(): Promise<boolean>;
  paths(): Promise<string[]>;
}

export interface WindowOptions {
  title: string;
  icon: string;
  /** Centred without a position. */
  bounds: { width: number; height: number; x?: number; y?: number };
  minimumSize: { width: number; height: number };
  backgroundColor: string;
  onCloseRequest(): 'keep' | 'close';
  onNewWindowRequest(url: string): void;
  /** Asked when the page leads away, not for `load`. */
  mayNavigate(url: string): boolean;
  /** The page refuses to be left because of unsaved changes: leave it all the same, or put the question to the user. */
  onUnloadRefused(): 'leave' | 'ask';
  leaveQuestion: { message: string; leaveLabel: string; stayLabel: string };
}

/** Hidden until it is shown. */
export interface DesktopWindow {
  readonly bridge: PageBridge;
  readonly backgroundThrottling: boolean;
  setEditMenu(menu: EditMenu): void;
  load(url: string): Promise<void>;
  currentUrl(): string;
  restoreIfMinimized(): void;
  show(): void;
  focus(): void;
  hide(): void;
  maximize(): void;
  isVisible(): boolean;
  isDestroyed(): boolean;
  /** The bounds are those that it has when it is not maximised. */
  placement(): Promise<{ bounds: Rect; maximized: boolean }>;
}

/** Opens over editable fields; its shortcuts work everywhere in the window. */
interface EditMenu {
  label: string;
  items: readonly ({ label: string; command: EditCommand } | 'separator')[];
}

type EditCommand = 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'selectAll';

/** The main process's side of what the page may ask of the computer. */
export interface PageBridge {
  answer(channel: string, handler: (sender: BridgeSender, input: unknown) => Promise<unknown>): void;
  /** The page stands still until it has the answer. */
  answerNow(channel: string, handler: (sender: BridgeSender) => Promise<unknown>): void;
  emit(event: string, payload: unknown): void;
}

export interface BridgeSender {
  /** The request comes from the page of the main window itself, not from a frame in it or from another window. */
  isMainPage: boolean;
}

/** The page's side: what the bridge script finds inside the page. */
export interface PageChannel {
  expose(name: string, bridge: object): void;
  request(channel: string, input?: unknown): Promise<unknown>;
  requestNow(channel: string): unknown;
  /** Gives back a function that ends the subscription. */
  listen(event: string, listener: (payload: unknown) => void): () => void;
}

export interface TrayOptions {
  icon: string;
  tooltip: string;
  menu: readonly ({ label: string; run: () => void } | 'separator')[];
  onClick(): void;
}

export interface DesktopTray {
  showBalloon(title: string, text: string): void;
  bounds(): Rect;
  remove(): void;
}
