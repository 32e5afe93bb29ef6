/** Shows nothing if there is no local copy of the data. */
import { useEffect, useState } from "react";
import type { ReplicaSyncStatus } from "../../../bridge/contract/desktop.ts";
import { apiClient } from "../../api/client.ts";
import { relativeTimeText } from "../../ui/dates.ts";

export function SyncStatus() {
  const [sync, setSync] = useState<ReplicaSyncStatus | null>(null);
  useEffect(() => {
    const loadStatus = async () => setSync(await apiClient.replicaSync.status());
    const loadQuietly = () => void loadStatus().catch(() => {});
    loadQuietly();
    const timer = setInterval(loadQuietly, 30_000);
    return () => clearInterval(timer);
  }, []);
  if (!sync || sync.status === "offline") return null;
  return <SyncLine {...sync} />;
}

function SyncLine({ status, lastSyncAt }: ReplicaSyncStatus) {
  const line = "truncate text-small text-muted";
  if (status === "syncing") return <div className={`${line} text-accent-ink!`}>syncing…</div>;
  if (status === "error") return <div className={`${line} text-danger!`}>sync error</div>;
  if (status === "synced") {
    return <div className={line}>{`synced ${relativeTimeText(lastSyncAt)}`.trim()}</div>;
  }
  return <div className={line}>cloud</div>;
}
