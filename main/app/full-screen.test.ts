/** Tests the program in a real window, on a desktop with a window manager and a tray. */
import { execFileSync, spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import type { Readable } from "node:stream";
import { setTimeout as sleep } from "node:timers/promises";
import dbus from "dbus-next";
import { expect, onTestFinished, test } from "vitest";
import { newDataDir, startProgram } from "./testing.ts";

const NEEDED = ["Xvfb", "openbox", "xdotool", "xprop", "dbus-daemon"];
const hasDesktop = NEEDED.every((name) => spawnSync("which", [name]).status === 0);

/** Starts the desktop. Returns the environment variables for programs on it. */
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
  // Xvfb chooses a free display number, and prints it.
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
  "a window in full screen goes to the tray when it is closed, and is in full screen again when it returns",
  async () => {
    const dataDir = newDataDir();
    const env = await startDesktop(dataDir);
    const program = startProgram(dataDir, { env });
    const page = await program.page();
    await page.getByText("Sign in").first().waitFor();
    // While Playwright is connected, it answers the browser's dialogs instead of the program.
    await page.context().browser()?.close();

    const onScreen = { env: { ...process.env, ...env }, encoding: "utf8" as const };
    const find = ["search", "--onlyvisible", "--name", "Halvery"];
    const [window = ""] = execFileSync("xdotool", find, onScreen).split("\n");
    const state = () =>
      execFileSync("xprop", ["-id", window, "WM_STATE", "_NET_WM_STATE"], onScreen);
    const press = (key: string) =>
      execFileSync("xdotool", ["windowactivate", "--sync", window, "key", key], onScreen);
    // Right after a page has loaded, the program takes the browser's dialog for one about leaving the page.
    await sleep(500);
    press("F11");
    await expect.poll(state).toContain("FULLSCREEN");
    // Close it twice, because a page that stays frozen after the first time couldn't be closed again.
    for (const _ of [1, 2]) {
      press("alt+F4");
      await expect.poll(state).toContain("Iconic");
      expect(await startProgram(dataDir, { env }).ended).toBe(0);
      await expect.poll(state).toContain("FULLSCREEN");
    }
  },
);
