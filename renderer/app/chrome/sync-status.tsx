/** One small line on whether this computer's copy of the data is current; nothing where there is no copy. */
import { useEffect, useState } from "react";
import type { ReplicaSyncStatus } from "../../../bridge/contract/desktop.ts";
import { apiClient } from "../../api/client.ts";
import { relativeTimeText } from "../../ui/dates.ts";

export function SyncStatus() {
  const [sync, setSync] = useState<ReplicaSyncStatus | null>(null);
  useEffect(() => {
    const ask = async () => setSync(await apiClient.replicaSync.status());
    const askQuietly = () => void ask().catch(() => {});
    askQuietly();
    const timer = setInterval(askQuietly, 30_000);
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
