/** Preferences of this computer, and the kinds of notification that the account has switched off. */
import { settings } from "../../bridge/contract/desktop.ts";
import { fetchNotifyKinds, saveNotifyKinds } from "../account/notify-kinds.ts";
import { getSetting, isSecretSettingKey, openSettings, setSetting } from "../store/settings.ts";
import { type Endpoint, serve } from "./endpoint.ts";

export function registerSettingsHandlers(endpoint: Endpoint): void {
  serve(
    endpoint,
    settings,
    {
      get(key) {
        if (isSecretSettingKey(key)) throw new Error("This setting is not available here.");
        return getSetting(key);
      },
      set(key, value) {
        if (isSecretSettingKey(key)) throw new Error("This setting cannot be changed here.");
        setSetting(key, value);
      },
      getAll: openSettings,
      notifyKindsGet: fetchNotifyKinds,
      async notifyKindsSet(off) {
        if (!Array.isArray(off) || off.some((kind) => typeof kind !== "string")) {
          throw new Error("off must be a list of kinds");
        }
        return saveNotifyKinds(off);
      },
    },
    { logFailures: false },
  );
}
