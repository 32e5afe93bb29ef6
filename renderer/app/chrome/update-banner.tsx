import { ArrowUpCircle, X } from "lucide-react";
import { useEffect, useState } from "react";
import type { VersionCheckResult } from "../../../bridge/contract/desktop.ts";
import { DAY_MS } from "../../../domain/durations.ts";
import { apiClient } from "../../api/client.ts";
import { buttonClass, IconButton } from "../../ui/button.tsx";
import { Banner } from "./banner.tsx";

const CHECK_EVERY_MS = 7 * DAY_MS;
const LAST_CHECK_SETTING = "version_check_last_at";
const DISMISSED_SETTING = "version_check_dismissed_for";

export function UpdateBanner() {
  const [update, setUpdate] = useState<VersionCheckResult | null>(null);

  useEffect(() => {
    const check = async () => setUpdate(await findUpdate().catch(() => null));
    void isCheckDue().then((due) => (due ? check() : undefined));
    const timer = setInterval(check, CHECK_EVERY_MS);
    return () => clearInterval(timer);
  }, []);

  if (!update) return null;
  const dismiss = () => {
    setUpdate(null);
    saveSetting(DISMISSED_SETTING, update.latestVersion);
  };
  return (
    <Banner look="news">
      <ArrowUpCircle size={16} className="text-second" />
      <strong className="shrink-0 font-semibold">
        Halvery v{update.latestVersion} is available.
      </strong>
      <span className="min-w-0 flex-1 truncate text-muted">{update.releaseNotes}</span>
      <a
        href={update.downloadUrl}
        target="_blank"
        rel="noreferrer"
        className={buttonClass("default", "sm")}
      >
        Download update
      </a>
      <IconButton
        icon={X}
        size={28}
        label="Dismiss update notification"
        title="Dismiss — won't show again for this version"
        onClick={dismiss}
      />
    </Banner>
  );
}

/** Returns null if there is no newer version, or the user has dismissed it. */
async function findUpdate(): Promise<VersionCheckResult | null> {
  const reply = await apiClient.version.check();
  saveSetting(LAST_CHECK_SETTING, new Date().toISOString());
  if (!reply.hasUpdate) return null;
  const dismissed = await apiClient.settings.get(DISMISSED_SETTING).catch(() => null);
  return dismissed === reply.latestVersion ? null : reply;
}

async function isCheckDue(): Promise<boolean> {
  const last = await apiClient.settings.get(LAST_CHECK_SETTING).catch(() => null);
  // Written with "not", because the comparison is false if there is no valid time.
  return !(Date.now() - Date.parse(last ?? "") <= CHECK_EVERY_MS);
}

/** Ignores errors, because the banner would only come back earlier. */
const saveSetting = (key: string, value: string) =>
  void apiClient.settings.set(key, value).catch(() => {});
