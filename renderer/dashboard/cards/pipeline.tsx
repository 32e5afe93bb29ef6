import { Handshake } from "lucide-react";
import type { StageFigures } from "../../../domain/api/dashboard.ts";
import { formatCents } from "../../ui/money.ts";
import { openCents } from "../data.ts";
import { WidgetCard, WidgetEmpty } from "../widget-card.tsx";
import type { CardProps } from "./home.ts";

export function PipelineCard({ home }: CardProps) {
  const stages = home.data.figures.open_stages;
  const total = openCents(stages);
  const pipelines = Object.entries(Object.groupBy(stages, ({ pipeline }) => pipeline));
  return (
    <WidgetCard
      title="Pipeline"
      icon={Handshake}
      tile="purple"
      action={stages.length > 0 && <span className="text-second">{formatCents(total)} open</span>}
      seeAll={{ to: "/deals", label: "Open Deals" }}
      loading={home.loading}
    >
      {stages.length === 0 && (
        <WidgetEmpty
          icon={Handshake}
          title="No open deals."
          hint="What your deals are worth stands here, stage by stage."
          failure={home.hasFailed("deals") && "Couldn't load deals."}
        />
      )}
      {pipelines.map(([name, pipelineStages = []]) => (
        <section key={name} aria-label={name}>
          {pipelines.length > 1 && <h3 className="pt-2 text-muted text-small">{name}</h3>}
          <ul className="flex flex-col gap-4 py-2.5">
            {pipelineStages.map((stage) => (
              <Stage key={stage.id} stage={stage} total={total} />
            ))}
          </ul>
        </section>
      ))}
    </WidgetCard>
  );
}

function Stage({ stage, total }: { stage: StageFigures; total: number }) {
  const value = formatCents(stage.value_cents);
  const share = stage.value_cents && Math.max(2, (stage.value_cents / total) * 100);
  return (
    <li title={`${stage.name}: ${value}`}>
      <div className="flex items-baseline gap-2">
        <span className="min-w-0 truncate font-medium">{stage.name}</span>
        <span className="text-muted">{stage.count.toLocaleString()}</span>
        <span className="ml-auto shrink-0 font-medium">{value}</span>
      </div>
      <div className="mt-1.5 h-[7px] overflow-hidden rounded-sm bg-fill">
        <div
          style={{ width: `${share}%`, background: stage.color || "var(--accent)" }}
          className="h-full rounded-sm"
        />
      </div>
    </li>
  );
}
