import { Square } from "lucide-react";
import { Link } from "react-router";
import { toast } from "sonner";
import type { TimeEntry } from "../../domain/api/time.ts";
import { useSecondTick, useTimerRefresh, useTimerStore } from "../stores/timer.ts";
import { IconButton, SecondaryButton } from "../ui/button.tsx";
import { dateInWords } from "../ui/dates.ts";
import {
  formatDurationShort,
  formatElapsedClock,
  hourlyRateText,
  LONG_TIME_ENTRY_SECONDS,
  LONG_TIME_ENTRY_WARNING,
  timeEntryCustomerLabel,
} from "../ui/durations.ts";

export function RunningTimerBar() {
  const { running, busy, stop } = useTimerStore();
  useTimerRefresh();
  useSecondTick(running !== null);
  if (!running) return null;

  const elapsed = formatElapsedClock((Date.now() - Date.parse(running.started_at)) / 1000);
  const work = running.description || timeEntryCustomerLabel(running);
  const rate = running.billable && hourlyRateText(running);
  return (
    <section
      aria-label="Running timer"
      className="mb-1 flex shrink-0 flex-wrap items-center gap-2 px-2 py-1 max-md:flex-col max-md:gap-1 max-md:px-0"
    >
      <Link
        to="/time"
        title={[elapsed, rate, work].filter(Boolean).join(" · ")}
        className="flex min-w-0 flex-1 items-center gap-2.5 rounded-sm"
      >
        <span className="flex w-6 shrink-0 justify-center max-md:hidden">
          <span className="size-2 animate-breathe rounded-full bg-accent" />
        </span>
        <span className="min-w-0">
          <span className="flex flex-wrap items-baseline gap-x-2">
            <span className="font-semibold max-md:text-[11px]">{elapsed}</span>{" "}
            {rate && <span className="text-second text-small max-md:sr-only">{rate}</span>}
          </span>
          <span className="block truncate text-second text-small max-md:sr-only">{work}</span>
        </span>
      </Link>
      <IconButton
        bordered
        icon={Square}
        label="Stop"
        size={28}
        disabled={busy}
        onClick={async () => {
          const stopped = await stop();
          if (stopped) showLogged(stopped);
        }}
      />
      {running.away && <AwayQuestion away={running.away} />}
    </section>
  );
}

/** In a narrow window, where the sidebar shows only icons, the question appears beside it. */
function AwayQuestion({ away }: { away: NonNullable<TimeEntry["away"]> }) {
  const { busy, answerAway } = useTimerStore();
  return (
    <div
      role="alert"
      className="w-full text-small max-md:fixed max-md:top-14 max-md:left-16 max-md:z-20 max-md:w-64 max-md:rounded-lg max-md:bg-float max-md:p-3 max-md:shadow-float"
    >
      <p className="mb-1.5">
        Halvery was closed from {timeOf(away.from)} to {timeOf(away.to)}. Was that work?
      </p>
      <div className="flex gap-2">
        <SecondaryButton size="sm" disabled={busy} onClick={() => answerAway(true)}>
          Yes
        </SecondaryButton>
        <SecondaryButton size="sm" disabled={busy} onClick={() => answerAway(false)}>
          No, leave it out
        </SecondaryButton>
      </div>
    </div>
  );
}

const timeOf = (time: string) => dateInWords(time, { hour: "numeric", minute: "2-digit" });

function showLogged(entry: TimeEntry): void {
  const isLinked = entry.contact_name || entry.company_name || entry.deal_title;
  const target = isLinked ? ` on ${timeEntryCustomerLabel(entry)}` : "";
  toast.success(`Logged ${formatDurationShort(entry.duration_sec)}${target}.`, {
    description: entry.duration_sec > LONG_TIME_ENTRY_SECONDS && LONG_TIME_ENTRY_WARNING,
  });
}
