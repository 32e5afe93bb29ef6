/** What the desktop offers to the main process. `openShell` gives one; a test may pass a record of its own. */

export interface Shell {
  readonly window: AppWindow;
  readonly credentials: Credentials;
  readonly notifications: Notifications;

  /** Puts the icon into the system's tray. Rejects when the icon can't be read. */
  showTray(tray: TrayOptions): Promise<void>;
  /** There is a tray, and our icon stands in it. */
  readonly inTray: boolean;

  /** Opens an address with the program the system has for it. */
  openExternal(url: string): Promise<void>;
  /** Shows a file in its folder without opening it. */
  showInFolder(path: string): Promise<void>;

  /**
   * Asks where to save, and saves there. Answers the path, or null when the user cancelled. Large contents come in
   * pieces, since joining them would hold everything up, and may be fetched once the place is known.
   */
  saveAs(
    name: string,
    content: string | Uint8Array | AsyncIterable<Uint8Array>,
    title?: string,
  ): Promise<string | null>;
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
  title?: string;
}

export interface PrintOptions {
  paper?: "letter" | "a4";
  /** Inches. */
  margins?: { top: number; bottom: number; left: number; right: number };
  /** Elements of the classes "pageNumber" and "totalPages" are filled in; the page's styles don't reach them. */
  headerHtml?: string;
  footerHtml?: string;
}

/** The one window. Calls do nothing while there is none. */
export interface AppWindow {
  open(): Promise<void>;
  readonly isOpen: boolean;
  /** Shown if hidden, restored if minimised, focused. */
  show(): Promise<void>;
  /** Sets the page's hash route, such as "#/tasks". */
  navigate(hash: string): Promise<void>;
  /** The window is there, visible and has the focus. */
  isFocused(): boolean;
  /** Sends a frame that the page didn't ask for. */
  push(frame: Uint8Array): void;
  /**
   * Where no window can be drawn: a link that opens the page in a browser of this computer, once. Each call
   * gives a new one.
   */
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
