import { MINUTE_MS } from "../../../domain/durations.ts";
import { parseTimestamp } from "../../ui/dates.ts";

interface MailboxSyncIndicatorProps {
  lastSyncAt: string | null;
  lastSyncError: string | null;
}

const MAX_ERROR_LENGTH = 160;

export function MailboxSyncIndicator({ lastSyncAt, lastSyncError }: MailboxSyncIndicatorProps) {
  if (lastSyncError) {
    return (
      <p className="text-danger">
        <strong>Sync is failing.</strong> New mail is not arriving, and campaign reply detection
        cannot see replies.{" "}
        <span className="text-muted">{lastSyncError.slice(0, MAX_ERROR_LENGTH)}</span>
      </p>
    );
  }
  const time = parseTimestamp(lastSyncAt);
  if (time === null) return <p className="text-warning">Never synced yet.</p>;
  const { label, isLate } = syncAge((Date.now() - time) / MINUTE_MS);
  if (!isLate) return <p>Synced {label}</p>;
  return (
    <p className="text-warning">
      <strong>Last synced {label}.</strong> It should refresh every few minutes — if this keeps
      climbing, the connection probably needs re-authorising.
    </p>
  );
}

export function syncAge(minutes: number): { label: string; isLate: boolean } {
  const isLate = minutes > 60;
  if (minutes < 2) return { label: "just now", isLate };
  const [amount, unit] =
    minutes < 60
      ? [minutes, "min"]
      : minutes < 1_440
        ? [minutes / 60, "hr"]
        : [minutes / 1_440, "days"];
  return { label: `${Math.round(amount)} ${unit} ago`, isLate };
}
