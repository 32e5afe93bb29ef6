/** Controls the size, position and state of the window. */
import { setTimeout as sleep } from "node:timers/promises";
import type { PageTarget } from "./own-window.ts";

interface Bounds {
  left?: number;
  top?: number;
  width?: number;
  height?: number;
  windowState?: string;
}

async function stateOf({ pipe, targetId }: PageTarget): Promise<string | undefined> {
  const window: { bounds: Bounds } = await pipe.send("Browser.getWindowForTarget", { targetId });
  return window.bounds.windowState;
}

async function setBounds({ pipe, targetId }: PageTarget, bounds: Bounds): Promise<void> {
  const { windowId }: { windowId: number } = await pipe.send("Browser.getWindowForTarget", {
    targetId,
  });
  await pipe.send("Browser.setWindowBounds", { windowId, bounds });
}

const MAX_CHECKS = 40;
const CHECK_EVERY_MS = 50;

/** Waits for the change, because the desktop would otherwise ignore the next one. */
async function setState(page: PageTarget, windowState: string): Promise<void> {
  const former = await stateOf(page);
  if (former === windowState) return;
  await setBounds(page, { windowState });
  // A maximised window may return to that state instead of "normal".
  for (let look = 0; look < MAX_CHECKS && (await stateOf(page)) === former; look++) {
    await sleep(CHECK_EVERY_MS);
  }
}

/** Returns whether the window was in full screen mode. */
export async function minimize(page: PageTarget): Promise<boolean> {
  const filled = (await stateOf(page)) === "fullscreen";
  // The browser can't minimise a window directly from full screen mode.
  if (filled) await setState(page, "normal");
  await setState(page, "minimized");
  return filled;
}

export async function restoreWindow(page: PageTarget, filled: boolean): Promise<void> {
  // Any other state is the user's choice.
  if ((await stateOf(page)) === "minimized") {
    await setState(page, "normal");
    if (filled) await setState(page, "fullscreen");
  }
  await page.pipe.send("Page.bringToFront", {}, page.session);
}

export async function fitToScreen(
  page: PageTarget,
  wanted: { width: number; height: number },
): Promise<void> {
  // Older browsers can't report the size of the screen.
  const screens = await page.pipe
    .send<{ screenInfos: ScreenSpace[] }>("Emulation.getScreenInfos", {}, page.session)
    .catch(() => null);
  for (const bounds of boundsOn(screens?.screenInfos[0], wanted)) await setBounds(page, bounds);
}

/** The free space on the screen, without the system's bars. */
export interface ScreenSpace {
  availLeft: number;
  availTop: number;
  availWidth: number;
  availHeight: number;
}

/** Pixels for a title bar that the system may add. Its real height is unknown. */
const TITLE_BAR_PX = 48;

/** Puts the window into the middle of the screen, or maximises it if the screen is too small. */
export function boundsOn(
  screen: ScreenSpace | undefined,
  wanted: { width: number; height: number },
): Bounds[] {
  if (!screen) return [wanted];
  const room = { width: screen.availWidth, height: screen.availHeight - TITLE_BAR_PX };
  const width = Math.min(wanted.width, room.width);
  const height = Math.min(wanted.height, room.height);
  const placed = {
    left: screen.availLeft + Math.floor((room.width - width) / 2),
    top: screen.availTop + Math.floor((room.height - height) / 2),
    width,
    height,
  };
  const fits = width === wanted.width && height === wanted.height;
  return fits ? [placed] : [placed, { windowState: "maximized" }];
}
