import type { AiCallStats } from "../../domain/api/frontdesk.ts";
import { formatMinSec } from "../ui/durations.ts";
import { inDollars } from "./call-texts.ts";

const PERIODS = [
  ["today", "Today"],
  ["week", "7 days"],
  ["month", "30 days"],
] as const;

export const Totals = ({ totals }: { totals: AiCallStats }) => (
  <dl className="grid grid-cols-3 max-md:grid-cols-1 max-md:gap-3">
    {PERIODS.map(([period, title]) => {
      const { calls, total_cents, avg_seconds } = totals[period];
      return (
        <div key={period} className="border-line px-5 first:pl-0 md:not-first:border-l max-md:px-0">
          <dt className="text-second text-small">{title}</dt>
          <dd className="flex flex-wrap items-baseline gap-x-2">
            <span className="font-semibold text-[21px] leading-7">{calls.toLocaleString()}</span>
            {calls === 1 ? "call" : "calls"}
            <span className="text-muted text-small">
              {inDollars(total_cents)} · avg {formatMinSec(avg_seconds)}
            </span>
          </dd>
        </div>
      );
    })}
  </dl>
);
