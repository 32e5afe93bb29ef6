/** The tiles at the top: one figure each, told in words. */
import { Calendar, Handshake } from "lucide-react";
import type { ComponentProps } from "react";
import { StatTile } from "../../records/stat-tile.tsx";
import { pageExists } from "../../stores/pages.ts";
import { countOf } from "../../ui/counts.ts";
import { formatCents } from "../../ui/money.ts";
import { appointmentTitle, tasksDue, timeOf } from "../day.ts";
import { FigureLoading } from "../widget-card.tsx";
import { COULD_NOT_LOAD, SEE_NOTICE } from "../words.ts";
import type { CardProps, Home } from "./home.ts";

export function GlanceToday({ home }: CardProps) {
  const { appointments } = home.open;
  const nothing = home.hasFailed("tasks") ? COULD_NOT_LOAD : "No appointments";
  return (
    <Tile
      home={home}
      icon={Calendar}
      tile="amber"
      label="Today"
      value={appointments.length > 0 ? countOf(appointments.length, "appointment") : nothing}
      sub={nextWords(home)}
      to="/tasks"
    />
  );
}

function nextWords({ open: { next, dueTasks }, hasFailed }: Home): string {
  if (next) {
    const words = [timeOf(next), appointmentTitle(next), next.contact_name];
    return `Next: ${words.filter(Boolean).join(" · ")}`;
  }
  if (hasFailed("tasks")) return SEE_NOTICE;
  return dueTasks.length > 0 ? tasksDue(dueTasks.length) : "A clear day";
}

export function GlancePipeline({ home }: CardProps) {
  const { openCount, openCents } = home.pipeline;
  const nothing = home.hasFailed("deals") ? COULD_NOT_LOAD : "Nothing open";
  return (
    <Tile
      home={home}
      icon={Handshake}
      tile="purple"
      label="In the pipeline"
      value={openCount > 0 ? formatCents(openCents) : nothing}
      sub={dealsWords(home)}
      to="/deals"
    />
  );
}

function dealsWords({ pipeline: { openCount, wonCount }, data, hasFailed }: Home): string {
  if (hasFailed("deals")) return SEE_NOTICE;
  if (openCount === 0) {
    return wonCount > 0
      ? `${wonCount.toLocaleString()} won, all time`
      : "Open a deal from a contact";
  }
  const won = data.summary?.won_deals.delta_7d ?? 0;
  return `${openCount.toLocaleString()} open${won > 0 ? ` · ${won} won this week` : ""}`;
}

type TileProps = ComponentProps<typeof StatTile> & { home: Home; to: string };

function Tile({ home, value, sub, to, ...tile }: TileProps) {
  return (
    <StatTile
      {...tile}
      value={home.loading ? <FigureLoading /> : value}
      sub={home.loading ? "\u00a0" : sub}
      to={pageExists(to) ? to : undefined}
    />
  );
}
