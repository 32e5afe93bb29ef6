/** Open deal value, stage by stage. */
import { Handshake } from "lucide-react";
import { formatCents } from "../../ui/money.ts";
import type { StageFigures } from "../pipeline.ts";
import { WidgetCard, WidgetMessage } from "../widget-card.tsx";
import type { CardProps } from "./home.ts";

export function PipelineCard({ home }: CardProps) {
  const { openStages, openCents } = home.pipeline;
  return (
    <WidgetCard
      title="Pipeline"
      icon={Handshake}
      tile="purple"
      action={
        openStages.length > 0 && <span className="text-second">{formatCents(openCents)} open</span>
      }
      seeAll={{ to: "/deals", label: "Open Deals" }}
      loading={home.loading}
    >
      {openStages.length === 0 && (
        <WidgetMessage>
          {home.hasFailed("deals") ? "Couldn't load deals." : "No open deals."}
        </WidgetMessage>
      )}
      <ul className="flex flex-col gap-4 py-2.5">
        {openStages.map((figures) => (
          <Stage key={figures.stage.id} figures={figures} openCents={openCents} />
        ))}
      </ul>
    </WidgetCard>
  );
}

function Stage({ figures, openCents }: { figures: StageFigures; openCents: number }) {
  const { stage, count, valueCents } = figures;
  const value = formatCents(valueCents);
  const share = Math.max(2, (valueCents / (openCents || 1)) * 100);
  return (
    <li title={`${stage.name}: ${value}`}>
      <div className="flex items-baseline gap-2">
        <span className="min-w-0 truncate font-medium">{stage.name}</span>
        <span className="text-muted">{count.toLocaleString()}</span>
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
