/** Plays the panel and the notification server of a desktop. */
import { type ChildProcess, spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Readable } from "node:stream";
import { pathToFileURL } from "node:url";
import dbus, { type MessageBus } from "dbus-next";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { connectDesktopBus, type DesktopBus } from "./desktop-bus.ts";
import { openNotifications } from "./notifications.ts";
import { dialogsOfDesktop } from "./portal-dialogs.ts";
import { showTray } from "./tray.ts";

const desktopTest = test.skipIf(spawnSync("dbus-daemon", ["--version"]).error);
const ICON = join(import.meta.dirname, "../main/app/icons/icon-32.png");
const folder = mkdtempSync(join(tmpdir(), "halvery-bus-"));
const busAddress = `unix:path=${folder}/bus`;
const heard: unknown[][] = [];
let daemon: ChildProcess;
let panel: MessageBus;
let bus: DesktopBus;

beforeAll(async () => {
  const args = ["--session", "--nofork", "--print-address", `--address=${busAddress}`];
  daemon = spawn("dbus-daemon", args);
  await once(daemon.stdout as Readable, "data");
  vi.stubEnv("DBUS_SESSION_BUS_ADDRESS", busAddress);
  panel = dbus.sessionBus({ busAddress });
  await once(panel, "connect");
  bus = (await connectDesktopBus()) as DesktopBus;
});
afterAll(() => {
  bus.close();
  panel.disconnect();
  daemon.kill();
  rmSync(folder, { recursive: true, force: true });
});

/** Answers calls to a well-known name, and records them. */
async function play(name: string, answers: Record<string, [signature: string, body: unknown[]]>) {
  panel.addMethodHandler((call: dbus.Message) => {
    const answer = call.interface === name && answers[call.member];
    if (!answer) return false;
    heard.push([call.member, ...call.body]);
    panel.send(dbus.Message.newMethodReturn(call, ...answer));
    return true;
  });
  await panel.requestName(name, 0);
}

async function ask(
  path: string,
  target: string,
  member: string,
  signature: string,
  body: unknown[],
) {
  const message = { destination: bus.ownName, path, interface: target, member, signature, body };
  return (await panel.call(new dbus.Message(message)))?.body ?? [];
}

desktopTest("the icon appears with the panel, and its menu acts", async () => {
  const pressed: string[] = [];
  const tray = await showTray(bus, {
    icon: ICON,
    tooltip: "Halvery",
    menu: [
      { label: "Open", run: () => pressed.push("open") },
      null,
      { label: "Quit", run: () => pressed.push("quit") },
    ],
    onClick: () => void pressed.push("icon"),
  });
  expect(tray.shown).toBe(false);
  await play("org.kde.StatusNotifierWatcher", { RegisterStatusNotifierItem: ["", []] });
  await expect.poll(() => tray.shown).toBe(true);
  expect(heard).toContainEqual(["RegisterStatusNotifierItem", bus.ownName]);

  const item = "org.kde.StatusNotifierItem";
  const [properties] = await ask(
    "/StatusNotifierItem",
    "org.freedesktop.DBus.Properties",
    "GetAll",
    "s",
    [item],
  );
  expect(properties).toMatchObject({
    IconName: { value: "icon-32" },
    IconThemePath: { value: join(ICON, "..") },
    Menu: { value: "/StatusNotifierItem/Menu" },
  });
  await ask("/StatusNotifierItem", item, "Activate", "ii", [0, 0]);

  const menu = (member: string, signature: string, body: unknown[]) =>
    ask("/StatusNotifierItem/Menu", "com.canonical.dbusmenu", member, signature, body);
  const [, [, , lines]] = (await menu("GetLayout", "iias", [0, -1, []])) as [
    number,
    [number, object, { value: [number, object] }[]],
  ];
  expect(lines.map(({ value }) => value.slice(0, 2))).toMatchObject([
    [1, { label: { value: "Open" } }],
    [2, { type: { value: "separator" } }],
    [3, { label: { value: "Quit" } }],
  ]);
  await menu("Event", "isvu", [3, "clicked", new dbus.Variant("i", 0), 0]);
  expect(pressed).toEqual(["icon", "quit"]);
});

desktopTest("an icon that can't be read is an error", async () => {
  const options = { icon: `${ICON}.missing`, tooltip: "", menu: [], onClick: () => {} };
  await expect(showTray(bus, options)).rejects.toThrow("ENOENT");
});

desktopTest("a notification shows a stranger's text unchanged, and reports clicks", async () => {
  expect((await openNotifications(bus, ICON)).supported).toBe(false);
  const server = "org.freedesktop.Notifications";
  await play(server, { GetCapabilities: ["as", [["body", "body-markup"]]], Notify: ["u", [7]] });
  const notifications = await openNotifications(bus, ICON);
  expect(notifications.supported).toBe(true);

  const onClick = vi.fn();
  notifications.show({ title: "Text from Anna", body: "<b>1 < 2 & 3", onClick });
  await expect
    .poll(() => heard.at(-1)?.slice(0, 6))
    .toEqual(["Notify", "Halvery", 0, ICON, "Text from Anna", "&lt;b&gt;1 &lt; 2 &amp; 3"]);
  const click = (id: number) =>
    panel.send(
      dbus.Message.newSignal("/org/freedesktop/Notifications", server, "ActionInvoked", "us", [
        id,
        "default",
      ]),
    );
  click(8);
  click(7);
  await expect.poll(() => onClick).toHaveBeenCalledTimes(1);
});

desktopTest("file dialogs come from the desktop, otherwise from the browser", async () => {
  const others = { saveAs: async () => "by the browser", chooseFiles: async () => [] };
  const asked: unknown[] = [];
  let chosen = "";
  let hasDialogs = false;
  panel.addMethodHandler((call: dbus.Message) => {
    // The bus then reports an unknown method.
    if (!hasDialogs || call.interface !== "org.freedesktop.portal.FileChooser") return false;
    const [, title, { handle_token }] = call.body;
    asked.push(title);
    const sender = call.sender?.slice(1).replaceAll(".", "_");
    const path = `/org/freedesktop/portal/desktop/request/${sender}/${handle_token.value}`;
    panel.send(dbus.Message.newMethodReturn(call, "o", [path]));
    const uris = new dbus.Variant("as", [pathToFileURL(chosen).href]);
    const answer = chosen ? [0, { uris }] : [1, {}];
    panel.send(
      dbus.Message.newSignal(path, "org.freedesktop.portal.Request", "Response", "ua{sv}", answer),
    );
    return true;
  });
  await panel.requestName("org.freedesktop.portal.Desktop", 0);
  expect(await dialogsOfDesktop(bus, others).saveAs("a.csv", "a,b")).toBe("by the browser");
  hasDialogs = true;
  const dialogs = dialogsOfDesktop(bus, others);
  // The content is fetched only after the user has chosen where to save it.
  expect(await dialogs.saveAs("a.csv", broken(), "Export contacts")).toBeNull();
  chosen = join(folder, "Kunden ä.csv");
  expect(await dialogs.saveAs("a.csv", "a,b", "Export contacts")).toBe(chosen);
  expect(readFileSync(chosen, "utf8")).toBe("a,b");
  expect(
    await dialogs.chooseFiles({ extensions: ["csv"], title: "Select file to import" }),
  ).toEqual([chosen]);
  expect(asked).toEqual(["Export contacts", "Export contacts", "Select file to import"]);

  async function* broken() {
    yield Buffer.from("half");
    throw new Error("The service is away.");
  }
  await expect(dialogs.saveAs("a.csv", broken())).rejects.toThrow("The service is away.");
  expect(readFileSync(chosen, "utf8")).toBe("a,b");
  chosen = join(folder, "missing/a.csv");
  await expect(dialogs.saveAs("a.csv", "a,b")).rejects.toThrow("could not be saved there");
});
