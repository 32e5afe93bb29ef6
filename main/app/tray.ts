import type { Shell } from "../../shell/shell.ts";
import { getSetting, setSetting } from "../store/settings.ts";
import { showWindow } from "./notices.ts";

export async function setupTray(shell: Shell, icon: string, quit: () => void): Promise<void> {
  const open = (route?: string) => () => void showWindow(shell, route);
  try {
    await shell.showTray({
      icon,
      tooltip: "Halvery",
      menu: [
        { label: "Open Halvery", run: open() },
        { label: "Tasks", run: open("#/tasks") },
        { label: "Texts", run: open("#/sms") },
        null,
        { label: "Quit Halvery", run: quit },
      ],
      onClick: open(),
    });
  } catch (error) {
    console.error("[tray] could not create the tray icon:", error);
  }
}

export function onCloseWindow(shell: Shell): "hide" | "close" {
  if (!shell.inTray || !closeToTrayEnabled(process.platform, getSetting("close_to_tray"))) {
    return "close";
  }
  if (shell.notifications.supported && getSetting("close_to_tray_told") !== "1") {
    try {
      setSetting("close_to_tray_told", "1");
    } catch {
      // On a full disk, the user sees this once more.
    }
    shell.notifications.show({
      title: "Halvery is still running",
      body: "Calls and texts still reach you. Quit from the tray icon, or turn this off in Settings → Preferences.",
      onClick: () => void showWindow(shell),
    });
  }
  return "hide";
}

function closeToTrayEnabled(platform: NodeJS.Platform, setting: string | null): boolean {
  return platform !== "darwin" && setting !== "0";
}
