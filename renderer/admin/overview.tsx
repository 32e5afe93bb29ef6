import { Clock, Send, ServerCrash, UsersRound } from "lucide-react";
import type { AdminOverview } from "../../domain/api/admin.ts";
import { StatTile } from "../records/stat-tile.tsx";
import { countOf } from "../ui/counts.ts";
import { relativeTimeText } from "../ui/dates.ts";
import { FailureLine } from "../ui/failure-line.tsx";
import type { Load } from "../ui/use-load.ts";

const STALE_AFTER_MS = 20 * 60_000;

export function OverviewTiles({ load }: { load: Load<AdminOverview> }) {
  if (load.state === "loading") return <p className="h-35 text-muted">Counting…</p>;
  if (load.state === "failed") {
    return <FailureLine onRetry={load.reload}>The figures didn’t load ({load.error}).</FailureLine>;
  }
  const { users, signups_7d, errors_24h, sends_queued, sends_failed, ...jobs } = load.value;
  const { jobs_failing, cron_last_tick: tick } = jobs;
  const isStale = !tick || Date.now() - Date.parse(tick) > STALE_AFTER_MS;
  const lastTick = tick ? `last tick ${relativeTimeText(tick)}` : "no tick recorded yet";
  return (
    <div className="grid grid-cols-4 gap-3 max-xl:grid-cols-2">
      <StatTile
        icon={UsersRound}
        tile="blue"
        label="Users"
        value={users.toLocaleString()}
        sub={`${signups_7d.toLocaleString()} signed up this week`}
      />
      <StatTile
        icon={ServerCrash}
        tile="brick"
        label="Errors"
        value={errors_24h.toLocaleString()}
        sub="5xx in 24 hours"
        tone={errors_24h > 0 ? "warning" : undefined}
      />
      <StatTile
        icon={Send}
        tile="green"
        label="Failed sends"
        value={sends_failed.toLocaleString()}
        sub={`Since yesterday. ${sends_queued.toLocaleString()} waiting`}
        tone={sends_failed > 0 ? "warning" : undefined}
      />
      <StatTile
        icon={Clock}
        tile="amber"
        label="Cron"
        value={isStale ? "stale" : "ticking"}
        sub={jobs_failing > 0 ? `${countOf(jobs_failing, "job")} failing, ${lastTick}` : lastTick}
        tone={isStale || jobs_failing > 0 ? "warning" : undefined}
      />
    </div>
  );
}
