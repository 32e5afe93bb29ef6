/** Starts the browser that shows the window. */
import { spawn } from "node:child_process";
import { rmSync } from "node:fs";
import { setTimeout as sleep } from "node:timers/promises";
import { endLeftoverBrowser, prepareProfile } from "./browser-profile.ts";
import { connectPipe, type DevtoolsPipe, PIPE_STDIO } from "./devtools-pipe.ts";
import type { PagePort } from "./page-port.ts";

/**
 * The page's address in our own browser, whatever port the server has. It must not change, because local storage
 * belongs to it.
 */
export const PAGE_ORIGIN = "http://localhost";

export interface BrowserOptions {
  executable: string;
  /** Folder of the profile. */
  profile: string;
  headless: boolean;
  /** The port for tests and tools. Only this computer can reach it. */
  devtoolsPort: string | undefined;
  pagePort: PagePort;
  /** The browser's permissions that the page gets. */
  permissions: string[];
}

export interface Browser {
  readonly pipe: DevtoolsPipe;
  readonly version: string;
  /** The new page is reported as an event of the pipe. */
  openPage(address: string): Promise<void>;
  close(): Promise<void>;
}

export async function startBrowser(options: BrowserOptions): Promise<Browser> {
  const { executable, headless, devtoolsPort, pagePort } = options;
  const profile = prepareProfile(executable, options.profile);
  const { pipe, product, exitCode } = await connect(executable, profile, [
    `--user-data-dir=${profile}`,
    "--remote-debugging-pipe",
    "--no-startup-window",
    "--no-first-run",
    "--no-default-browser-check",
    "--disable-background-networking",
    // Keeps calls and reminders working at full speed while the window is hidden in the tray.
    "--disable-background-timer-throttling",
    "--disable-renderer-backgrounding",
    "--disable-backgrounding-occluded-windows",
    "--disable-extensions",
    "--disable-sync",
    // Draws scroll bars on top of the page, so that nothing moves when one appears.
    "--enable-features=OverlayScrollbar",
    // Doesn't use the key ring, which would ask for its password. The profile's only secret is the cookie of this
    // launch.
    "--password-store=basic",
    "--use-mock-keychain",
    "--class=Halvery",
    `--host-resolver-rules=MAP localhost:80 127.0.0.1:${pagePort.port}`,
    // A headless browser can't draw such scroll bars.
    ...(headless ? ["--headless", "--hide-scrollbars"] : []),
    ...(devtoolsPort ? [`--remote-debugging-port=${devtoolsPort}`] : []),
    ...commonFlags(),
  ]);
  const granted = options.permissions.map((name) => [name, "granted"]);
  const denied = ["geolocation", "notifications"].map((name) => [name, "denied"]);
  // Nobody waits for the cookie here, because it takes as long as opening a window.
  pagePort.handover = pipe
    .send("Storage.setCookies", {
      cookies: [{ ...pagePort.cookie, url: `${PAGE_ORIGIN}/`, httpOnly: true, sameSite: "Strict" }],
    })
    .then(
      () => {},
      () => {
        pagePort.handover = undefined;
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
      // A headless browser can't be started a second time to open a window.
      if (headless) return void (await pipe.send("Target.createTarget", { url: address }));
      // Only a second start opens a window without address bar. "test-type" hides a warning about the resolver rule.
      const args = [
        `--user-data-dir=${profile}`,
        `--app=${address}`,
        "--test-type",
        ...commonFlags(),
      ];
      const launch = spawn(executable, args, { stdio: "ignore", detached: OUTLIVES_TERMINAL });
      // Without the first browser, this one would stay open and lock the profile.
      pipe.closed.then(() => launch.kill());
      await new Promise((resolve, reject) => launch.on("error", reject).on("exit", resolve));
    },
    async close() {
      await pipe.send("Browser.close").catch(() => {});
      // The browser still writes to the profile after the pipe has closed.
      await exitCode;
      if (profile !== options.profile) rmSync(profile, { recursive: true, force: true });
    },
  };
}

/** A closing terminal ends its processes unless they are detached. Windows doesn't, and would open another terminal. */
const OUTLIVES_TERMINAL = process.platform !== "win32";

/** Browser features that cost time and memory without any use here. */
const DISABLED_FEATURES = [
  // Ignores the cache of compiled code, so each start would take longer.
  "BackgroundResourceFetch",
  "Translate",
  // Keeps a second page ready, but there is only one.
  "SpareRendererForSitePerProcess",
  // Loads pages for the suggestions of the address bar, even in headless browsers.
  "WebUIOmniboxPopup",
  "WebUIOmniboxAimPopup",
];

/** Flags for every browser that we start. */
export function commonFlags(): string[] {
  const flags = [`--disable-features=${DISABLED_FEATURES.join(",")}`];
  // Chromium refuses to run as root with its sandbox.
  return process.getuid?.() === 0 ? [...flags, "--no-sandbox"] : flags;
}

/**
 * If a killed program has left a browser behind, that one takes over the start, and ours ends. So it is tried again.
 */
const RETRY_MS = 5000;
const LEFTOVER_AFTER_MS = 1500;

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
      if ((await exitCode) !== 0 || waited > RETRY_MS) throw error;
      if (waited > LEFTOVER_AFTER_MS) endLeftoverBrowser(profile);
      await sleep(200);
    }
  }
}
