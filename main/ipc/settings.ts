import { appearance, nav, type StoredLayout, settings } from "../../bridge/contract/settings.ts";
import type { Appearance, LayoutReply } from "../../domain/api/settings.ts";
import { fetchNotifyKinds, saveNotifyKinds } from "../account/notify-kinds.ts";
import { settingKey, userSettings } from "../account/user-settings.ts";
import { workerApi } from "../account/worker-api.ts";
import { getSetting, isSecretSettingKey, openSettings, setSetting } from "../store/settings.ts";
import { type Endpoint, serve } from "./endpoint.ts";

export function registerSettingsHandlers(endpoint: Endpoint): void {
  serve(
    endpoint,
    settings,
    {
      async get(key) {
        if (isSecretSettingKey(key)) throw new Error("This setting is not available here.");
        return getSetting(await settingKey(key));
      },
      async set(key, value) {
        if (isSecretSettingKey(key)) throw new Error("This setting cannot be changed here.");
        setSetting(await settingKey(key), value);
      },
      getAll: async () => ({ ...openSettings(), ...(await userSettings()) }),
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
  serve(endpoint, nav, { layoutGet: () => readLayout("/nav-layout") }, { logFailures: false });
  serve(
    endpoint,
    appearance,
    {
      async save({ theme, accent }) {
        const body: Partial<Appearance> = {};
        if (typeof theme === "string") body.theme = theme;
        if (typeof accent === "string") body.accent = accent;
        if (Object.keys(body).length === 0) throw new Error("Nothing to save.");
        return workerApi("/appearance", { method: "PUT", body });
      },
    },
    { logFailures: false },
  );
}

export const readLayout = <Layout>(path: string): Promise<StoredLayout<Layout>> =>
  workerApi<LayoutReply<Layout>>(path).catch(() => ({ layout: null, unreadable: true }));
