import { differenceInCalendarDays, format, isSameYear } from "date-fns";
import { TriangleAlert } from "lucide-react";
import { type ReactNode, useState } from "react";
import { Link } from "react-router";
import { toast } from "sonner";
import type { TimeEntry } from "../../domain/api/time.ts";
import { formatMinor } from "../../domain/money.ts";
import { timeEntries } from "../api/time-entries.ts";
import { Badge } from "../records/page-states.tsx";
import { useTimerStore } from "../stores/timer.ts";
import {
  formatDurationShort,
  hourlyRateText,
  isBilled,
  LONG_TIME_ENTRY_SECONDS,
  LONG_TIME_ENTRY_WARNING,
  timeEntryBillingState,
  timeEntryCustomerLabel,
} from "../ui/durations.ts";
import { cleanErrorMessage } from "../ui/error-text.ts";
import { useGrowingList } from "../ui/use-growing-list.tsx";
import { TimeEntryDialog } from "./dialog/dialog.tsx";

interface TimeEntryListProps {
  entries: readonly TimeEntry[];
  showTarget?: boolean;
  empty?: ReactNode;
}

export function TimeEntryList(props: TimeEntryListProps) {
  const { entries, showTarget = true, empty = "No time logged yet." } = props;
  const [open, setOpen] = useState<TimeEntry | null>(null);
  const { drawn, end } = useGrowingList(entries);
  if (entries.length === 0) return empty;

  const isDrawn = new Set(drawn);
  const days = Map.groupBy(entries, (entry) => dayLabel(entry.started_at));
  return (
    <>
      {[...days].map(([day, dayEntries]) => {
        const drawnEntries = dayEntries.filter((entry) => isDrawn.has(entry));
        if (drawnEntries.length === 0) return null;
        const seconds = dayEntries.reduce((sum, entry) => sum + entry.duration_sec, 0);
        return (
          <section key={day} aria-label={day} className="not-first:mt-4.5">
            <header className="mb-2 flex px-3 font-medium text-second text-small">
              <h2 className="flex-1">{day}</h2>
              <span>{formatDurationShort(seconds)}</span>
            </header>
            <ul className="rounded-lg border border-line">
              {drawnEntries.map((entry) => (
                <Entry
                  key={entry.id}
                  entry={entry}
                  showTarget={showTarget}
                  onOpen={() => setOpen(entry)}
                />
              ))}
            </ul>
          </section>
        );
      })}
      {end}
      <TimeEntryDialog
        open={open !== null}
        entry={open ?? undefined}
        onClose={() => setOpen(null)}
      />
    </>
  );
}

export function dayLabel(time: string, now = new Date()): string {
  const days = differenceInCalendarDays(now, time);
  if (days === 0) return "Today";
  if (days === 1) return "Yesterday";
  return format(time, isSameYear(time, now) ? "EEE, MMM d" : "EEE, MMM d, yyyy");
}

interface EntryProps {
  entry: TimeEntry;
  showTarget: boolean;
  onOpen: () => void;
}

function Entry({ entry, showTarget, onOpen }: EntryProps) {
  const { running, description, currency, amount, amount_minor } = entry;
  const state = running
    ? ({ label: "Running", tone: "accent" } as const)
    : timeEntryBillingState(entry);
  const isLong = !running && entry.duration_sec > LONG_TIME_ENTRY_SECONDS;
  const details = [
    showTarget && timeEntryCustomerLabel(entry),
    format(entry.started_at, "h:mm a"),
    hourlyRateText(entry),
    amount && currency && `${currency} ${formatMinor(amount_minor ?? 0, currency)}`,
  ];
  return (
    <li className="border-line border-t first:border-t-0">
      <button
        type="button"
        onClick={onOpen}
        className="flex min-h-12 w-full items-center gap-3 rounded-md px-3 py-1.5 text-left hover:bg-quiet"
      >
        <span className="min-w-0 flex-1">
          <span className="block truncate">
            {description ? (
              <span className="font-medium">{description}</span>
            ) : (
              <span className="text-muted">No description</span>
            )}
          </span>
          <span className="block truncate text-second text-small">
            {details.filter(Boolean).join(" · ")}
          </span>
        </span>
        <span className="max-md:hidden">
          <Badge tone={state.tone}>{state.label}</Badge>
        </span>
        {isLong && (
          <span title={LONG_TIME_ENTRY_WARNING} className="text-warning">
            <TriangleAlert size={14} />
            <span className="sr-only">{LONG_TIME_ENTRY_WARNING}</span>
          </span>
        )}
        <span className="min-w-14 text-right font-semibold">
          {running ? "…" : formatDurationShort(entry.duration_sec)}
        </span>
      </button>
      {isBilled(entry) && <OnInvoice entry={entry} />}
    </li>
  );
}

function OnInvoice({ entry }: { entry: TimeEntry }) {
  async function unbill() {
    try {
      await timeEntries.unbill(entry.id);
      useTimerStore.getState().touch();
      toast("Time released from the invoice.");
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not unbill"));
    }
  }
  return (
    <div className="flex gap-4 px-3 pb-2 font-medium text-second text-small">
      <Link to={`/invoices/${entry.invoice_id}`} className="hover:text-ink">
        Open invoice
      </Link>
      {entry.invoice_status === "draft" && (
        <button type="button" onClick={unbill} className="hover:text-ink">
          Unbill
        </button>
      )}
    </div>
  );
}
