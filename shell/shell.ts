/** What the desktop offers to the main process. */

export interface Shell {
  readonly window: AppWindow;
  readonly credentials: Credentials;
  readonly notifications: Notifications;

  /** Shows the icon in the system's tray. Rejects if the icon can't be read. */
  showTray(tray: TrayOptions): Promise<void>;
  /** Whether the tray exists and shows our icon. */
  readonly inTray: boolean;

  openExternal(url: string): Promise<void>;
  /** Shows a file in its folder without opening it. */
  showInFolder(path: string): Promise<void>;

  /**
   * Asks the user where to save, and saves there. Returns the path, or null if the user cancels. Large contents come in
   * pieces, because joining them would block the program. They may be fetched only after the user has chosen a folder.
   */
  saveAs(
    name: string,
    content: string | Uint8Array | AsyncIterable<Uint8Array>,
    title?: string,
  ): Promise<string | null>;
  /** Asks for files to open. Returns their paths, or an empty list if the user cancels. */
  chooseFiles(options?: ChooseOptions): Promise<string[]>;

  printToPdf(html: string, options?: PrintOptions): Promise<Uint8Array>;

  /** The browser that draws the window, or "unknown". */
  readonly browserVersion: string;
  close(): Promise<void>;
}

export interface ChooseOptions {
  /** Extensions without the dot, such as "csv". The default is all files. */
  extensions?: string[];
  multiple?: boolean;
  title?: string;
}

export interface PrintOptions {
  paper?: "letter" | "a4";
  /** Inches. */
  margins?: { top: number; bottom: number; left: number; right: number };
  /**
   * The browser fills in elements with the classes "pageNumber" and "totalPages". The styles of the page don't apply to
   * them.
   */
  headerHtml?: string;
  footerHtml?: string;
}

/** Calls do nothing while there is no window. */
export interface AppWindow {
  open(): Promise<void>;
  readonly isOpen: boolean;
  /** Shows, restores and focuses the window. */
  show(): Promise<void>;
  /** Sets the page's hash route, such as "#/tasks". */
  navigate(hash: string): Promise<void>;
  /** Whether the window is visible and has the focus. */
  isFocused(): boolean;
  /** Sends a frame that isn't a reply. */
  push(frame: Uint8Array): void;
  /** Returns a new link that opens the page once in an ordinary browser. Null if the window can be shown. */
  link(): string | null;
}

export interface TrayOptions {
  /** A PNG file. */
  icon: string;
  tooltip: string;
  /** Null draws a line. */
  menu: ({ label: string; run(): void } | null)[];
  onClick(): void;
}

/** The system's key store. If there is none, nothing can be encrypted, and callers have to keep secrets in memory. */
export interface Credentials {
  readonly available: boolean;
  encrypt(text: string): Uint8Array;
  /** Throws if another user or computer has encrypted the bytes. */
  decrypt(bytes: Uint8Array): string;
}

export interface Notifications {
  readonly supported: boolean;
  show(notice: { title: string; body: string; onClick?: () => void }): void;
}
