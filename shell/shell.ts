/** What the desktop offers to the main process. `openShell` gives one; a test may pass a record of its own. */

export interface Shell {
  readonly window: AppWindow;
  readonly credentials: Credentials;
  readonly notifications: Notifications;

  /** Opens an address with the program the system has for it. */
  openExternal(url: string): Promise<void>;
  openFile(path: string): Promise<void>;
  showInFolder(path: string): Promise<void>;

  /** Asks where to save, and saves there. Answers the path, or null when the user cancelled. */
  saveAs(name: string, content: Uint8Array | string): Promise<string | null>;
  /** Asks for files to open. Answers their paths; none when the user cancelled. */
  chooseFiles(options?: ChooseOptions): Promise<string[]>;

  printToPdf(html: string, options?: PrintOptions): Promise<Uint8Array>;

  /** The browser that draws the window, or "unknown". */
  readonly browserVersion: string;
  close(): Promise<void>;
}

export interface ChooseOptions {
  /** Endings without the dot, such as "csv"; all files when left out. */
  extensions?: string[];
  multiple?: boolean;
}

export interface PrintOptions {
  paper?: "letter" | "a4";
  /** Inches on every side. */
  margin?: number;
  landscape?: boolean;
  footerHtml?: string;
}

/** The one window. Calls do nothing while there is none. */
export interface AppWindow {
  /** Shown if hidden, restored if minimised, focused. */
  show(): Promise<void>;
  /** Sets the page's hash route, such as "#/tasks". */
  navigate(hash: string): Promise<void>;
  /** The window is there, visible and has the focus. */
  isFocused(): boolean;
}

/** The key store of the system. Where there is none, nothing can be encrypted, and callers keep secrets in memory. */
export interface Credentials {
  readonly available: boolean;
  encrypt(text: string): Uint8Array;
  /** Throws when the bytes were not encrypted by this user on this computer. */
  decrypt(bytes: Uint8Array): string;
}

export interface Notifications {
  readonly supported: boolean;
  show(notice: { title: string; body: string; onClick?: () => void }): void;
}
