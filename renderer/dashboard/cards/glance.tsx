import { Calendar, Handshake } from "lucide-react";
import { appointmentTitle } from "../../records/projected-task.ts";
import { countOf } from "../../ui/counts.ts";
import { formatCents } from "../../ui/money.ts";
import { openCents } from "../data.ts";
import { tasksDueText, timeText } from "../day.ts";
import { COULD_NOT_LOAD, SEE_NOTICE } from "../words.ts";
import type { CardProps, Home } from "./home.ts";
import { Tile } from "./tile.tsx";

export function GlanceToday({ home }: CardProps) {
  const { appointments } = home.remaining;
  const emptyText = home.hasFailed("tasks") ? COULD_NOT_LOAD : "No appointments";
  return (
    <Tile
      home={home}
      icon={Calendar}
      tile="amber"
      label="Today"
      value={appointments.length > 0 ? countOf(appointments.length, "appointment") : emptyText}
      sub={nextAppointmentText(home)}
      to="/tasks"
    />
  );
}

function nextAppointmentText({
  remaining: { next, dueTasks, appointments },
  hasFailed,
}: Home): string {
  if (next) {
    const parts = [timeText(next), appointmentTitle(next), next.contact_name];
    return `Next: ${parts.filter(Boolean).join(" · ")}`;
  }
  if (hasFailed("tasks")) return SEE_NOTICE;
  if (dueTasks.length > 0) return tasksDueText(dueTasks.length);
  return appointments.length > 0 ? "Nothing more today" : "A clear day";
}

export function GlancePipeline({ home }: CardProps) {
  const { open_count, open_stages } = home.data.figures;
  const emptyText = home.hasFailed("deals") ? COULD_NOT_LOAD : "Nothing open";
  return (
    <Tile
      home={home}
      icon={Handshake}
      tile="purple"
      label="In the pipeline"
      value={open_count > 0 ? formatCents(openCents(open_stages)) : emptyText}
      sub={dealsText(home)}
      to="/deals"
    />
  );
}

function dealsText({ data, hasFailed }: Home): string {
  const { open_count, won_count, summary } = data.figures;
  if (hasFailed("deals")) return SEE_NOTICE;
  if (open_count === 0) {
    return won_count > 0
      ? `${won_count.toLocaleString()} won, all time`
      : "Open a deal from a contact";
  }
  const won = summary.won_deals.delta_7d;
  return `${open_count.toLocaleString()} open${won > 0 ? ` · ${won.toLocaleString()} won this week` : ""}`;
}
