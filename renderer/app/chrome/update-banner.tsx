/** Tells of a newer version, until the user dismisses that version. */

import { ArrowUpCircle, X } from "lucide-react";
import { useEffect, useState } from "react";
import type { VersionCheckResult } from "../../../bridge/contract/desktop.ts";
import { DAY_MS } from "../../../domain/durations.ts";
import { apiClient } from "../../api/client.ts";
import { buttonClass, IconButton } from "../../ui/button.tsx";
import { Banner } from "./banner.tsx";

const WEEK = 7 * DAY_MS;
const LAST_CHECK = "version_check_last_at";
const DISMISSED_FOR = "version_check_dismissed_for";

export function UpdateBanner() {
  const [found, setFound] = useState<VersionCheckResult | null>(null);

  useEffect(() => {
    const check = async () => setFound(await findUpdate().catch(() => null));
    void isCheckDue().then((due) => (due ? check() : undefined));
    const timer = setInterval(check, WEEK);
    return () => clearInterval(timer);
  }, []);

  if (!found) return null;
  const dismiss = () => {
    setFound(null);
    keep(DISMISSED_FOR, found.latestVersion);
  };
  return (
    <Banner look="news">
      <ArrowUpCircle size={16} className="text-second" />
      <strong className="shrink-0 font-semibold">
        Halvery v{found.latestVersion} is available.
      </strong>
      <span className="min-w-0 flex-1 truncate text-muted">{found.releaseNotes}</span>
      <a
        href={found.downloadUrl}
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

/** The newer version to tell of; null when there is none, or the user has dismissed it. */
async function findUpdate(): Promise<VersionCheckResult | null> {
  const reply = await apiClient.version.check();
  keep(LAST_CHECK, new Date().toISOString());
  if (!reply.hasUpdate) return null;
  const dismissed = await apiClient.settings.get(DISMISSED_FOR).catch(() => null);
  return dismissed === reply.latestVersion ? null : reply;
}

async function isCheckDue(): Promise<boolean> {
  const last = await apiClient.settings.get(LAST_CHECK).catch(() => null);
  // Without a readable time the comparison is false.
  return !(Date.now() - Date.parse(last ?? "") <= WEEK);
}

/** Without it the banner comes back earlier, and that is all. */
const keep = (key: string, value: string) =>
  void apiClient.settings.set(key, value).catch(() => {});
