/** Shows desktop notifications on Linux. */
import type { DesktopBus } from "./desktop-bus.ts";
import type { Notifications } from "./shell.ts";

const SERVER = {
  name: "org.freedesktop.Notifications",
  path: "/org/freedesktop/Notifications",
  interface: "org.freedesktop.Notifications",
};

export async function openNotifications(
  bus: DesktopBus | null,
  icon: string,
): Promise<Notifications> {
  const capabilities = await bus?.call(SERVER, "GetCapabilities", "", []).catch(() => null);
  if (!bus || !capabilities) return { supported: false, show: () => {} };
  const readsMarkup = (capabilities[0] as string[]).includes("body-markup");

  const clicks = new Map<unknown, () => void>();
  bus.onSignal(SERVER, "ActionInvoked", ([id]) => clicks.get(id)?.());
  bus.onSignal(SERVER, "NotificationClosed", ([id]) => clicks.delete(id));

  return {
    supported: true,
    show({ title, body, onClick }) {
      const text = readsMarkup ? asMarkup(body) : body;
      const actions = onClick ? ["default", "Open"] : [];
      const hints = {
        "desktop-entry": bus.variant("s", "halvery"),
        "sound-name": bus.variant("s", "message-new-instant"),
      };
      const args = ["Halvery", 0, icon, title, text, actions, hints, -1];
      bus
        .call(SERVER, "Notify", "susssasa{sv}i", args)
        .then(([id]) => onClick && clicks.set(id, onClick))
        .catch(() => {});
    },
  };
}

function asMarkup(text: string): string {
  return text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;");
}
