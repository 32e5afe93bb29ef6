import { Play, Plus, Square } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import type { TimeEntry } from "../../domain/api/time.ts";
import { formatMinor } from "../../domain/money.ts";
import { timeEntries } from "../api/time-entries.ts";
import { PanelEmpty } from "../records/page/panel.tsx";
import { LoadFailureBanner } from "../records/page-states.tsx";
import type { PageRecord, RecordPartProps } from "../stores/record-parts.ts";
import { useTimerStore } from "../stores/timer.ts";
import { SecondaryButton } from "../ui/button.tsx";
import { formatDurationShort, isUnbilled } from "../ui/durations.ts";
import { useLoad } from "../ui/use-load.ts";
import { useReturn } from "../ui/use-return.ts";
import { TimeEntryDialog } from "./dialog/dialog.tsx";
import { filterOf, linkOf, targetOf } from "./links.ts";
import { TimeEntryList } from "./list.tsx";

export const countTimeEntries = async (record: PageRecord): Promise<number> =>
  (await timeEntries.list({ ...filterOf(record), limit: 0 })).total;

export function RecordTimePanel({ record, onChanged }: RecordPartProps) {
  const link = linkOf(record);
  // The key starts afresh for another record, so that it never shows entries of the former one.
  return <TimePanel key={link.id} record={record} onChanged={onChanged} />;
}

function TimePanel({ record, onChanged }: RecordPartProps) {
  const link = linkOf(record);
  const version = useTimerStore((state) => state.version);
  const load = useLoad(() => timeEntries.list(filterOf(record)), [version], { keep: true });
  useReturn(load.reload);
  const [isLogging, setLogging] = useState(false);
  useOnTimeChange(onChanged);
  const entries = load.state === "loaded" ? load.value.entries : [];

  return (
    <div>
      <div className="mb-4 flex flex-wrap items-center gap-2">
        <span className="mr-auto flex flex-wrap gap-2">
          {load.state === "loaded" && <Sums entries={entries} />}
        </span>
        <span className="flex flex-wrap gap-2">
          <TimerButton record={record} />
          <SecondaryButton size="sm" icon={Plus} onClick={() => setLogging(true)}>
            Log time
          </SecondaryButton>
        </span>
      </div>
      {load.state !== "loading" && load.error && (
        <LoadFailureBanner failed={["time"]} onRetry={load.reload} className="mb-4" />
      )}
      {load.state === "loading" && <p className="text-muted">Loading…</p>}
      {load.state === "loaded" && (
        <TimeEntryList
          entries={entries}
          showTarget={record.kind === "company"}
          empty={
            <PanelEmpty>
              No time logged here yet. Start a timer while you work, or log time you have already
              spent.
            </PanelEmpty>
          }
        />
      )}
      <TimeEntryDialog
        open={isLogging}
        defaults={[...(link.brings ?? []), link]}
        onClose={() => setLogging(false)}
      />
    </div>
  );
}

function useOnTimeChange(call: () => void): void {
  const latest = useRef(call);
  latest.current = call;
  useEffect(
    () =>
      useTimerStore.subscribe((now, before) => {
        if (now.version !== before.version) latest.current();
      }),
    [],
  );
}

function Sums({ entries }: { entries: readonly TimeEntry[] }) {
  const durationOf = (group: readonly TimeEntry[]) =>
    formatDurationShort(group.reduce((sum, { duration_sec }) => sum + duration_sec, 0));
  const unbilled = entries.filter(isUnbilled);
  return (
    <>
      <TimeStatChip label="Total" value={durationOf(entries.filter(({ running }) => !running))} />
      <TimeStatChip label="Unbilled" value={durationOf(unbilled)} note={moneyOf(unbilled)} />
    </>
  );
}

/** "CAD 170.00 · USD 45.00". */
function moneyOf(entries: readonly TimeEntry[]): string {
  const sums = new Map<string, number>();
  for (const { currency, amount_minor } of entries) {
    if (currency && amount_minor !== null) {
      sums.set(currency, (sums.get(currency) ?? 0) + amount_minor);
    }
  }
  return [...sums]
    .map(([currency, minor]) => `${currency} ${formatMinor(minor, currency)}`)
    .join(" · ");
}

const TimeStatChip = (props: { label: string; value: string; note?: string }) => (
  <span className="inline-flex h-7 items-center gap-1.5 rounded-md border border-line px-2.5">
    <span className="text-second text-small">{props.label}</span>
    <span className="font-semibold">{props.value}</span>
    {props.note && <span className="text-second text-small">· {props.note}</span>}
  </span>
);

/** The account has only one timer. It runs for this record, or can be started for it. */
function TimerButton({ record }: { record: PageRecord }) {
  const { running, busy, start, stop } = useTimerStore();
  const { id } = linkOf(record);
  if (running?.[`${record.kind}_id`] === id) {
    return (
      <SecondaryButton size="sm" icon={Square} disabled={busy} onClick={stop}>
        Stop timer
      </SecondaryButton>
    );
  }
  return (
    <SecondaryButton
      size="sm"
      icon={Play}
      disabled={busy}
      onClick={() => start(targetOf([linkOf(record)]))}
    >
      Start timer
    </SecondaryButton>
  );
}
