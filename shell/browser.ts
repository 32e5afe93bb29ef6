/** The browser that draws the window, with a profile of its own. */
import { spawn } from "node:child_process";
import { rmSync } from "node:fs";
import { setTimeout as sleep } from "node:timers/promises";
import { endForgotten, prepareProfile } from "./browser-profile.ts";
import { connectPipe, type DevtoolsPipe, PIPE_STDIO } from "./devtools-pipe.ts";
import type { Door } from "./door.ts";

/** The page's address in our own browser, whatever port the server has: local storage hangs on it. */
export const PAGE_ORIGIN = "http://localhost";

export interface BrowserOptions {
  executable: string;
  /** Folder of the profile. */
  profile: string;
  headless: boolean;
  /** A port for tests and tools, on 127.0.0.1 only. */
  devtoolsPort: string | undefined;
  door: Door;
  /** What the page may use, of the browser's own list of permissions. */
  permissions: string[];
}

export interface Browser {
  readonly pipe: DevtoolsPipe;
  readonly version: string;
  /** The new page arrives as an event of the pipe. */
  openPage(address: string): Promise<void>;
  close(): Promise<void>;
}

export async function startBrowser(options: BrowserOptions): Promise<Browser> {
  const { executable, headless, devtoolsPort, door } = options;
  const profile = prepareProfile(executable, options.profile);
  const { pipe, product, exitCode } = await connect(executable, profile, [
    `--user-data-dir=${profile}`,
    "--remote-debugging-pipe",
    "--no-startup-window",
    "--no-first-run",
    "--no-default-browser-check",
    "--disable-background-networking",
    // Hidden in the tray, calls and reminders go on at full speed.
    "--disable-background-timer-throttling",
    "--disable-renderer-backgrounding",
    "--disable-backgrounding-occluded-windows",
    "--disable-extensions",
    "--disable-sync",
    // Scroll bars lie over the page and fade, so that nothing moves when one is needed.
    "--enable-features=OverlayScrollbar",
    // The profile holds nothing but the secret of this launch: no question for the key ring's password.
    "--password-store=basic",
    "--use-mock-keychain",
    "--class=Halvery",
    `--host-resolver-rules=MAP localhost:80 127.0.0.1:${door.port}`,
    // A headless browser knows no such bars.
    ...(headless ? ["--headless", "--hide-scrollbars"] : []),
    ...(devtoolsPort ? [`--remote-debugging-port=${devtoolsPort}`] : []),
    ...usualFlags(),
  ]);
  const granted = options.permissions.map((name) => [name, "granted"]);
  const denied = ["geolocation", "notifications"].map((name) => [name, "denied"]);
  // It takes as long as a window does to open, so nobody waits for it here.
  door.handover = pipe
    .send("Storage.setCookies", {
      cookies: [{ ...door.cookie, url: `${PAGE_ORIGIN}/`, httpOnly: true, sameSite: "Strict" }],
    })
    .then(
      () => {},
      () => {
        door.handover = undefined;
      },
    );
  await Promise.all([
    ...[...granted, ...denied].map(([name, setting]) =>
      pipe.send("Browser.setPermission", {
        permission: { name },
        setting,
        origin: PAGE_ORIGIN,
      }),
    ),
    pipe.send("Browser.setDownloadBehavior", { behavior: "default", eventsEnabled: true }),
    pipe.send("Target.setAutoAttach", {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
    }),
  ]);

  return {
    pipe,
    version: product,
    async openPage(address) {
      // A headless browser takes no second launch over.
      if (headless) return void (await pipe.send("Target.createTarget", { url: address }));
      // Only a second launch opens a window without tabs and address bar. "test-type" keeps a bar away that
      // warns of the resolver rule.
      const args = [
        `--user-data-dir=${profile}`,
        `--app=${address}`,
        "--test-type",
        ...usualFlags(),
      ];
      const launch = spawn(executable, args, { stdio: "ignore", detached: OUTLIVES_TERMINAL });
      // Alone, it would become a browser of its own, and keep the profile from the next start.
      pipe.closed.then(() => launch.kill());
      await new Promise((resolve, reject) => launch.on("error", reject).on("exit", resolve));
    },
    async close() {
      await pipe.send("Browser.close").catch(() => {});
      // It writes its last after the pipe has closed.
      await exitCode;
      if (profile !== options.profile) rmSync(profile, { recursive: true, force: true });
    },
  };
}

/** A terminal that closes tells all that was started in it to end. On Windows it doesn't, and this would open another. */
const OUTLIVES_TERMINAL = process.platform !== "win32";

/** What costs time and memory, and nobody here would ever see. */
const LEFT_OUT = [
  // It passes over what was compiled before, so that every start would compile the page anew.
  "BackgroundResourceFetch",
  "Translate",
  // A second page kept in store: there is but one.
  "SpareRendererForSitePerProcess",
  // An address bar draws its suggestions with pages of its own, and a headless window has one.
  "WebUIOmniboxPopup",
  "WebUIOmniboxAimPopup",
];

/** For every browser that we start. */
export function usualFlags(): string[] {
  const flags = [`--disable-features=${LEFT_OUT.join(",")}`];
  // Chromium refuses to run as root with its sandbox.
  return process.getuid?.() === 0 ? [...flags, "--no-sandbox"] : flags;
}

/** A browser that is left from a killed program takes the launch over, and is gone in a moment. */
const PATIENCE_MS = 5000;
const MOMENT_MS = 1500;

async function connect(
  executable: string,
  profile: string,
  args: string[],
): Promise<{ pipe: DevtoolsPipe; product: string; exitCode: Promise<unknown> }> {
  for (const startedAt = Date.now(); ; ) {
    const child = spawn(executable, args, {
      stdio: [...PIPE_STDIO],
      detached: OUTLIVES_TERMINAL,
    });
    const exitCode = new Promise<number | null>((resolve) =>
      child.once("exit", resolve).once("error", () => resolve(null)),
    );
    const pipe = connectPipe(child);
    try {
      const { product } = await pipe.send<{ product: string }>("Browser.getVersion");
      return { pipe, product, exitCode };
    } catch (error) {
      const waited = Date.now() - startedAt;
      if ((await exitCode) !== 0 || waited > PATIENCE_MS) throw error;
      if (waited > MOMENT_MS) endForgotten(profile);
      await sleep(200);
    }
  }
}
