/** Shows an icon in the tray of a Linux desktop. */
import { access } from "node:fs/promises";
import { basename, dirname } from "node:path";
import type { DesktopBus } from "./desktop-bus.ts";
import type { TrayOptions } from "./shell.ts";

const WATCHER = {
  name: "org.kde.StatusNotifierWatcher",
  path: "/StatusNotifierWatcher",
  interface: "org.kde.StatusNotifierWatcher",
};
const BUS = {
  path: "/org/freedesktop/DBus",
  interface: "org.freedesktop.DBus",
};

export interface Tray {
  readonly shown: boolean;
}

/** Rejects if the icon can't be read. On a desktop without a tray, `shown` stays false. */
export async function showTray(bus: DesktopBus, options: TrayOptions): Promise<Tray> {
  await access(options.icon);
  offerIcon(bus, options);
  offerMenu(bus, options.menu);

  const register = () =>
    bus.call(WATCHER, "RegisterStatusNotifierItem", "s", [bus.ownName]).then(
      () => true,
      () => false,
    );
  let shown = await register();
  // The panel can start later than this program, or restart.
  bus.onSignal(BUS, "NameOwnerChanged", async ([name, , owner]) => {
    if (name === WATCHER.name) shown = owner !== "" && (await register());
  });
  return {
    get shown() {
      return shown;
    },
  };
}

function offerIcon(bus: DesktopBus, { icon, tooltip, onClick }: TrayOptions): void {
  const texts = {
    Category: "Communications",
    Id: "halvery",
    Title: tooltip,
    Status: "Active",
    IconName: basename(icon, ".png"),
    IconThemePath: dirname(icon),
  };
  const read = (signature: string) => ({ signature, access: "read" as const });
  bus.offer(
    "/StatusNotifierItem",
    "org.kde.StatusNotifierItem",
    {
      properties: {
        ...Object.fromEntries(Object.keys(texts).map((name) => [name, read("s")])),
        ItemIsMenu: read("b"),
        Menu: read("o"),
        ToolTip: read("(sa(iiay)ss)"),
      },
      methods: {
        Activate: { inSignature: "ii" },
        SecondaryActivate: { inSignature: "ii" },
      },
    },
    {
      ...texts,
      ItemIsMenu: false,
      Menu: "/StatusNotifierItem/Menu",
      ToolTip: ["", [], tooltip, ""],
      Activate: onClick,
      SecondaryActivate: onClick,
    },
  );
}

/** Entry 0 is the menu itself. Its lines have numbers from 1. */
function offerMenu(bus: DesktopBus, menu: TrayOptions["menu"]): void {
  const properties = [
    { "children-display": bus.variant("s", "submenu") },
    ...menu.map((entry) =>
      entry ? { label: bus.variant("s", entry.label) } : { type: bus.variant("s", "separator") },
    ),
  ];
  const lines = menu.map((_, i) => bus.variant("(ia{sv}av)", [i + 1, properties[i + 1], []]));
  const press = (id: number, event: string) => {
    if (event === "clicked") menu[id - 1]?.run();
  };
  bus.offer(
    "/StatusNotifierItem/Menu",
    "com.canonical.dbusmenu",
    {
      properties: {
        Version: { signature: "u", access: "read" },
        Status: { signature: "s", access: "read" },
      },
      methods: {
        GetLayout: { inSignature: "iias", outSignature: "u(ia{sv}av)" },
        GetGroupProperties: { inSignature: "aias", outSignature: "a(ia{sv})" },
        GetProperty: { inSignature: "is", outSignature: "v" },
        Event: { inSignature: "isvu" },
        EventGroup: { inSignature: "a(isvu)", outSignature: "ai" },
        AboutToShow: { inSignature: "i", outSignature: "b" },
      },
    },
    {
      Version: 3,
      Status: "normal",
      GetLayout: (parent: number) => [
        1,
        [parent, properties[parent] ?? {}, parent === 0 ? lines : []],
      ],
      GetGroupProperties: (ids: number[]) =>
        (ids.length > 0 ? ids : [...properties.keys()])
          .filter((id) => properties[id])
          .map((id) => [id, properties[id]]),
      GetProperty: (id: number, name: string) =>
        (properties[id] as Record<string, unknown> | undefined)?.[name],
      Event: press,
      EventGroup: (events: [number, string][]) => {
        for (const [id, event] of events) press(id, event);
        return [];
      },
      AboutToShow: () => false,
    },
  );
}
