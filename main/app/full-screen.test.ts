/** The program in a real window of a desktop with a window manager and a tray. */
import { execFileSync, spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import type { Readable } from "node:stream";
import { setTimeout as sleep } from "node:timers/promises";
import dbus from "dbus-next";
import { expect, onTestFinished, test } from "vitest";
import { newDataDir, startProgram } from "./testing.ts";

const NEEDED = ["Xvfb", "openbox", "xdotool", "xprop", "dbus-daemon"];
const hasDesktop = NEEDED.every((name) => spawnSync("which", [name]).status === 0);

/** The environment of whoever works there. */
async function startDesktop(dataDir: string): Promise<Record<string, string>> {
  const start = (command: string, args: string[], env?: NodeJS.ProcessEnv) => {
    const started = spawn(command, args, { env: { ...process.env, ...env } });
    const ended = once(started, "exit");
    onTestFinished(async () => {
      started.kill();
      await ended;
    });
    return started;
  };
  // It chooses a free number, and tells it.
  const screen = start("Xvfb", ["-displayfd", "1", "-screen", "0", "1600x1000x24"]);
  const DISPLAY = `:${String((await once(screen.stdout as Readable, "data"))[0]).trim()}`;
  start("openbox", [], { DISPLAY });
  const busAddress = `unix:path=${dataDir}/bus`;
  const bus = start("dbus-daemon", [
    ...["--session", "--nofork", "--print-address", `--address=${busAddress}`],
  ]);
  await once(bus.stdout as Readable, "data");
  const panel = dbus.sessionBus({ busAddress });
  await once(panel, "connect");
  onTestFinished(() => panel.disconnect());
  panel.addMethodHandler((call: dbus.Message) => {
    if (call.member !== "RegisterStatusNotifierItem") return false;
    panel.send(dbus.Message.newMethodReturn(call));
    return true;
  });
  await panel.requestName("org.kde.StatusNotifierWatcher", 0);
  return { DISPLAY, DBUS_SESSION_BUS_ADDRESS: busAddress, HALVERY_HEADLESS: "" };
}

test.skipIf(!hasDesktop)(
  "closed from full screen, the window goes to the tray, and comes back as it was",
  async () => {
    const dataDir = newDataDir();
    const env = await startDesktop(dataDir);
    const program = startProgram(dataDir, { env });
    const page = await program.page();
    await page.getByText("Sign in").first().waitFor();
    // As long as the library follows the page, it answers the browser's questions in our place.
    await page.context().browser()?.close();

    const onScreen = { env: { ...process.env, ...env }, encoding: "utf8" as const };
    const find = ["search", "--onlyvisible", "--name", "Halvery"];
    const [window = ""] = execFileSync("xdotool", find, onScreen).split("\n");
    const state = () =>
      execFileSync("xprop", ["-id", window, "WM_STATE", "_NET_WM_STATE"], onScreen);
    const press = (key: string) =>
      execFileSync("xdotool", ["windowactivate", "--sync", window, "key", key], onScreen);
    // Right after a page began, the same question of the browser stands for its going elsewhere.
    await sleep(500);
    press("F11");
    await expect.poll(state).toContain("FULLSCREEN");
    // Were the page left frozen, it couldn't go a second time.
    for (const _ of [1, 2]) {
      press("alt+F4");
      await expect.poll(state).toContain("Iconic");
      expect(await startProgram(dataDir, { env }).ended).toBe(0);
      await expect.poll(state).toContain("FULLSCREEN");
    }
  },
);
