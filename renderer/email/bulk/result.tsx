import type { BulkEmailResult } from "../../../domain/api/email.ts";
import { classes } from "../../ui/classes.ts";
import { countOf } from "../../ui/counts.ts";
import { formatDateText } from "../../ui/dates.ts";

export type Sending =
  | { state: "running"; count: number }
  | { state: "failed"; error: string }
  | { state: "queued"; result: BulkEmailResult };

const BULK_EMAIL_PER_MINUTE = 120;

export function BulkResult({ sending }: { sending: Sending }) {
  if (sending.state === "running") {
    return (
      <div role="status">
        <h3 className="text-lead">Queueing…</h3>
        <p className="text-second">Queueing for {countOf(sending.count, "recipient")}…</p>
      </div>
    );
  }
  if (sending.state === "failed") {
    return (
      <div role="alert">
        <h3 className="text-lead">Not sent</h3>
        <p className="text-danger">{sending.error}</p>
      </div>
    );
  }
  const { queued, skipped, finishes_at } = sending.result;
  return (
    <div role="status">
      <h3 className="text-lead">Queued</h3>
      <dl className="mt-3 grid grid-cols-2 gap-4">
        <ResultStat label="Queued" value={queued} className="text-success" />
        <ResultStat
          label="Skipped"
          value={skipped.length}
          className={skipped.length > 0 ? "text-warning" : undefined}
        />
      </dl>
      {queued > 0 && (
        <p className="mt-4 text-second">
          The first goes out within a minute; Halvery sends about {BULK_EMAIL_PER_MINUTE} a minute,
          so the last is expected {formatDateText(finishes_at, "h:mm a")}. Until then each one sits
          under <span className="font-medium">Scheduled</span> in the inbox, where it can be
          cancelled.
        </p>
      )}
      {skipped.length > 0 && <Skipped skipped={skipped} />}
    </div>
  );
}

interface ResultStatProps {
  label: string;
  value: number;
  className?: string;
}

const ResultStat = ({ label, value, className }: ResultStatProps) => (
  <div className="flex flex-col-reverse">
    <dt className="text-muted text-small">{label}</dt>
    <dd className={classes("text-heading", className)}>{value.toLocaleString()}</dd>
  </div>
);

const Skipped = ({ skipped }: Pick<BulkEmailResult, "skipped">) => (
  <>
    <h4 className="mt-4 mb-1 font-medium text-second text-small">Skipped</h4>
    <ul className="max-h-60 overflow-y-auto rounded-md border border-line">
      {skipped.map(({ contact_id, name, reason }) => (
        <li key={contact_id} className="flex gap-4 border-line border-t px-3 py-2 first:border-t-0">
          <span className="min-w-0 flex-1 truncate">{name}</span>
          <span className="text-muted">{reason}</span>
        </li>
      ))}
    </ul>
  </>
);
