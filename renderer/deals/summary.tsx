/** What the pipeline is worth, above its board. */
import { startOfMonth } from "date-fns";
import { ChevronDown } from "lucide-react";
import type { ReactNode } from "react";
import type { Deal, DealStageRecord, PipelineRecord } from "../../domain/api/deals.ts";
import { isOpen, weightedOpenValue } from "../records/pipelines.ts";
import { classes } from "../ui/classes.ts";
import { Menu } from "../ui/menu.tsx";
import { formatCents } from "../ui/money.ts";

interface SummaryStripProps {
  /** Nothing is known yet, which is not the same as nothing being there. */
  loading: boolean;
  /** All of the pipeline. */
  deals: readonly Deal[];
  /** Those that the filters leave. */
  shown: readonly Deal[];
  stages: readonly DealStageRecord[];
  pipelines: readonly PipelineRecord[];
  pipeline: PipelineRecord | null;
  onPipeline: (id: string) => void;
}

export function SummaryStrip(props: SummaryStripProps) {
  const { loading, deals, shown, stages, pipelines, pipeline, onPipeline } = props;
  const weighted = weightedOpenValue(shown, stages);
  return (
    <section
      aria-label="Figures"
      className={classes(
        "flex h-10 shrink-0 items-center gap-4.5 whitespace-nowrap border-line border-t px-(--content-inset)",
        loading && "*:invisible",
      )}
    >
      {pipeline && pipelines.length > 1 && (
        <span className="flex shrink-0 gap-2 border-edge border-r pr-4.5">
          <span className="text-second">Pipeline</span>
          <PipelineChoice pipelines={pipelines} value={pipeline} onChange={onPipeline} />
        </span>
      )}
      {/* Without buttons of its own: the browser lets the keyboard scroll it where the window is too narrow. */}
      <div className="flex gap-4.5 overflow-x-auto [scrollbar-width:none] [&>*+*]:border-edge [&>*+*]:border-l [&>*+*]:pl-4.5">
        <SummaryStat label="Open" value={formatCents(worthOf(shown.filter(isOpen)))} />
        {weighted !== null && (
          <SummaryStat
            label="Weighted"
            value={formatCents(weighted)}
            title="Each open deal's value times its stage's chance of winning (set in Settings → Deal stages)"
          />
        )}
        <SummaryStat
          label="Won this month"
          value={formatCents(wonThisMonth(deals))}
          tone="success"
        />
        <SummaryStat label="Avg. cycle" value={averageCycle(deals)} />
      </div>
    </section>
  );
}

interface PipelineChoiceProps {
  pipelines: readonly PipelineRecord[];
  value: PipelineRecord;
  onChange: (id: string) => void;
}

/** Plain words that open the list of pipelines. */
export const PipelineChoice = ({ pipelines, value, onChange }: PipelineChoiceProps) => (
  <Menu
    trigger={
      <button
        type="button"
        aria-label={`Pipeline: ${value.name}`}
        className="flex max-w-64 items-center gap-1 rounded-sm font-medium hover:text-accent-ink"
      >
        <span className="truncate">{value.name}</span>
        <ChevronDown size={12} className="shrink-0" />
      </button>
    }
    items={pipelines.map(({ id, name }) => ({
      label: name,
      checked: id === value.id,
      onClick: () => onChange(id),
    }))}
  />
);

interface SummaryStatProps {
  label: string;
  value: ReactNode;
  title?: string;
  tone?: "success";
}

const SummaryStat = ({ label, value, title, tone }: SummaryStatProps) => (
  <span title={title} className="flex gap-2">
    <span className="text-second">{label}</span>
    <span className={classes("font-semibold", tone && "text-success")}>{value}</span>
  </span>
);

const worthOf = (deals: readonly Deal[]) =>
  deals.reduce((sum, { value_cents }) => sum + value_cents, 0);

function wonThisMonth(deals: readonly Deal[], now = new Date()): number {
  const start = startOfMonth(now).getTime();
  return worthOf(
    deals.filter((deal) => deal.is_won && deal.closed_at && Date.parse(deal.closed_at) >= start),
  );
}

const DAY = 24 * 60 * 60_000;

/** From a deal's first day to its last, over those that ended. */
function averageCycle(deals: readonly Deal[]): string {
  const days = deals
    .filter(({ closed_at }) => closed_at !== null)
    // One that ended before it was entered took no time that anybody knows of.
    .map(
      ({ closed_at, created_at }) => (Date.parse(closed_at ?? "") - Date.parse(created_at)) / DAY,
    )
    .filter((length) => length >= 0);
  if (days.length === 0) return "—";
  return `${Math.round(days.reduce((sum, day) => sum + day) / days.length)}d`;
}
