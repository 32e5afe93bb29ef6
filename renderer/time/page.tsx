import { Clock, Hourglass, Play, Plus, Receipt } from "lucide-react";
import { useState } from "react";
import type { TimeEntry, TimeSummary } from "../../domain/api/time.ts";
import { timeEntries } from "../api/time-entries.ts";
import { EmptyState, LoadFailureBanner } from "../records/page-states.tsx";
import { StatTile } from "../records/stat-tile.tsx";
import { useTimerStore } from "../stores/timer.ts";
import { PrimaryButton, SecondaryButton } from "../ui/button.tsx";
import { formatDurationShort, isBilled, isUnbilled } from "../ui/durations.ts";
import { PageHeader } from "../ui/page.tsx";
import { FilterChip } from "../ui/pill.tsx";
import { useLoad } from "../ui/use-load.ts";
import { useReturn } from "../ui/use-return.ts";
import { Customers, moneyText } from "./customers.tsx";
import { TimeEntryDialog } from "./dialog/dialog.tsx";
import type { TimeDialogMode } from "./dialog/values.ts";
import { TimeEntryList } from "./list.tsx";
import { TIME_PERIOD_TABS, type TimePeriod, timePeriodRange } from "./periods.ts";

async function loadPeriod(period: TimePeriod) {
  const { start, end } = timePeriodRange(period);
  const range = { from: start.toISOString(), to: end.toISOString() };
  const [{ entries }, summary] = await Promise.all([
    timeEntries.list(range),
    timeEntries.summary(range),
  ]);
  return { period, entries, summary };
}

export function TimePage() {
  const [period, setPeriod] = useState<TimePeriod>("week");
  const [billing, setBilling] = useState(ALL);
  const [dialog, setDialog] = useState<TimeDialogMode | null>(null);
  const version = useTimerStore((state) => state.version);
  const load = useLoad(() => loadPeriod(period), [period, version], { keep: true });
  useReturn(load.reload);
  const data = load.state === "loaded" && load.value.period === period ? load.value : null;
  const error = load.state === "loading" ? undefined : load.error;

  return (
    <div className="px-(--content-inset) py-5">
      <PageHeader
        title="Time"
        sub="Where the hours went. Billable time you have not invoiced yet can go straight onto an invoice."
        actions={
          <>
            <SecondaryButton icon={Plus} onClick={() => setDialog("log")}>
              Log time
            </SecondaryButton>
            <PrimaryButton
              data-new-action
              type="button"
              icon={Play}
              onClick={() => setDialog("timer")}
            >
              Start timer
            </PrimaryButton>
          </>
        }
      />
      {error && data && (
        <LoadFailureBanner failed={["time"]} onRetry={load.reload} className="mt-4" />
      )}
      <Totals totals={data?.summary.totals} />
      <div className="my-4 flex flex-wrap items-center gap-1.5">
        {TIME_PERIOD_TABS.map(({ key, label }) => (
          <FilterChip
            key={key}
            label={label}
            active={key === period}
            onClick={() => setPeriod(key)}
          />
        ))}
        <span className="ml-auto flex gap-1.5">
          {[ALL, UNBILLED, BILLED].map((filter) => (
            <FilterChip
              key={filter.label}
              label={filter.label}
              active={filter === billing}
              onClick={() => setBilling(filter)}
            />
          ))}
        </span>
      </div>
      {error && !data && (
        <EmptyState
          tone="error"
          variant="plain"
          title={error}
          actionLabel="Try again"
          onAction={load.reload}
        />
      )}
      {!error && !data && <p className="text-muted">Loading…</p>}
      {data && (
        <div className="flex items-start gap-6 max-lg:flex-col">
          <div className="min-w-0 flex-1 max-lg:w-full">
            <TimeEntryList
              key={period}
              entries={data.entries.filter(billing.matches)}
              empty={<NoTime />}
            />
          </div>
          <Customers customers={data.summary.customers} />
        </div>
      )}
      <TimeEntryDialog
        open={dialog !== null}
        initialMode={dialog ?? undefined}
        onClose={() => setDialog(null)}
      />
    </div>
  );
}

interface BillingFilter {
  label: string;
  matches: (entry: TimeEntry) => boolean;
}

const ALL: BillingFilter = { label: "All", matches: () => true };
const UNBILLED: BillingFilter = { label: "Unbilled", matches: isUnbilled };
const BILLED: BillingFilter = { label: "Billed", matches: isBilled };

/** Keeps all tiles at the same height. */
const BLANK = "\u00a0";

function Totals({ totals }: { totals?: TimeSummary["totals"] }) {
  const { total_sec = 0, billable_sec = 0, unbilled_sec = 0, unbilled_amount = [] } = totals ?? {};
  const value = (seconds: number) => (totals ? formatDurationShort(seconds) : "–");
  // Time without a rate also waits, but has no amount.
  const waiting = unbilled_sec > 0 ? moneyText(unbilled_amount) : "Nothing waiting to invoice";
  const tiles = [
    { icon: Clock, tile: "brick", label: "Total", value: value(total_sec) },
    { icon: Hourglass, tile: "blue", label: "Billable", value: value(billable_sec) },
    {
      icon: Receipt,
      tile: "amber",
      label: "Unbilled",
      value: value(unbilled_sec),
      sub: (totals && waiting) || BLANK,
      tone: unbilled_sec > 0 ? "warning" : undefined,
    },
  ] as const;
  return (
    <div className="mt-4 grid grid-cols-3 gap-4 max-md:gap-2">
      {tiles.map((tile) => (
        <div key={tile.label} className="h-22 [container:cell/size]">
          <StatTile sub={BLANK} {...tile} />
        </div>
      ))}
    </div>
  );
}

const NoTime = () => (
  <EmptyState
    icon={Clock}
    variant="plain"
    title="No time here yet."
    hint="Start a timer while you work, or log time you have already spent. Link it to a contact, company or deal to see it on their page."
  />
);
