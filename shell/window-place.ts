/** Where the window stands on the screen, and whether it shows. */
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

const LOOKS = 40;
const LOOK_EVERY = 50;

/** The desktop carries it out later, and forgets it when the next wish comes before that. */
async function setState(page: PageTarget, windowState: string): Promise<void> {
  const former = await stateOf(page);
  if (former === windowState) return;
  await setBounds(page, { windowState });
  // A window that was maximised is so again instead of normal.
  for (let look = 0; look < LOOKS && (await stateOf(page)) === former; look++) {
    await sleep(LOOK_EVERY);
  }
}

/** Answers whether the window filled the screen. */
export async function minimize(page: PageTarget): Promise<boolean> {
  const filled = (await stateOf(page)) === "fullscreen";
  // The browser refuses to go straight from the one to the other.
  if (filled) await setState(page, "normal");
  await setState(page, "minimized");
  return filled;
}

export async function bringBack(page: PageTarget, filled: boolean): Promise<void> {
  // Any other state is the user's choice. Also a window that was maximised comes back as it was.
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
  // Older browsers don't tell.
  const told = await page.pipe
    .send<{ screenInfos: ScreenSpace[] }>("Emulation.getScreenInfos", {}, page.session)
    .catch(() => null);
  for (const bounds of placeOn(told?.screenInfos[0], wanted)) await setBounds(page, bounds);
}

/** What the screen has free beside the system's own bars. */
export interface ScreenSpace {
  availLeft: number;
  availTop: number;
  availWidth: number;
  availHeight: number;
}

/** The title bar that the system may put on top of the window. It tells nobody how high that is. */
const TITLE_BAR = 48;

/** The steps that put the window wholly on the screen: in its middle, or, where the wanted size has no room, all over. */
export function placeOn(
  screen: ScreenSpace | undefined,
  wanted: { width: number; height: number },
): Bounds[] {
  if (!screen) return [wanted];
  const room = { width: screen.availWidth, height: screen.availHeight - TITLE_BAR };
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
