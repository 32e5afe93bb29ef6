/** Shows notifications. A click on one opens its page in the window. */
import type { Shell } from "../../shell/shell.ts";
import { isNotifyKindOff } from "../account/notify-kinds.ts";
import { notificationsEnabled } from "../store/settings.ts";
import type { Notice } from "./new-messages.ts";

export async function showWindow(shell: Shell, route = ""): Promise<void> {
  await shell.window.show();
  if (route) await shell.window.navigate(route);
}

export function showDesktopNotification(shell: Shell, { title, body, route }: Notice): void {
  if (!shell.notifications.supported) return;
  shell.notifications.show({
    title,
    body: body.slice(0, 200),
    onClick: () => void showWindow(shell, route),
  });
}

export function notifyIncomingCall(shell: Shell, caller: unknown): void {
  if (!notificationsEnabled() || isNotifyKindOff("incoming_calls")) return;
  if (shell.window.isFocused()) return;
  const body = String(caller ?? "").slice(0, 100) || "Unknown caller";
  showDesktopNotification(shell, { title: "Incoming call", body, route: "" });
}
