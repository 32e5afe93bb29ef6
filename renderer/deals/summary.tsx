/** The figures above the board. */
import { ChevronDown } from "lucide-react";
import type { ReactNode } from "react";
import type { DealStageRecord, PipelineRecord } from "../../domain/api/deals.ts";
import { type StageFigures, sumOf } from "../../domain/deal-figures.ts";
import { isOpen, weightedOpenValue } from "../records/pipelines.ts";
import { classes } from "../ui/classes.ts";
import { Menu } from "../ui/menu.tsx";
import { formatCents } from "../ui/money.ts";

interface SummaryStripProps {
  /** Hides the figures until they are loaded, so that no wrong zeros are shown. */
  loading: boolean;
  /** The figures of all deals in the pipeline. */
  figures: readonly StageFigures[];
  /** The figures of the deals that match the filters. */
  shown: readonly StageFigures[];
  stages: readonly DealStageRecord[];
  pipelines: readonly PipelineRecord[];
  pipeline: PipelineRecord | null;
  onPipeline: (id: string) => void;
}

export function SummaryStrip(props: SummaryStripProps) {
  const { loading, figures, shown, stages, pipelines, pipeline, onPipeline } = props;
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
      {/* Don't put buttons in here. Without them, the browser lets the keyboard scroll it in a narrow window. */}
      <div className="hv-more-aside [--gap:1.125rem] [scrollbar-width:none] [&>*+*]:border-edge [&>*+*]:border-l [&>*+*]:pl-4.5">
        <SummaryStat label="Open" value={formatCents(sumOf(shown.filter(isOpen), "value_cents"))} />
        {weighted !== null && (
          <SummaryStat
            label="Weighted"
            value={formatCents(weighted)}
            title="Each open deal's value times its stage's chance of winning (set in Settings → Deal stages)"
          />
        )}
        <SummaryStat
          label="Won this month"
          value={formatCents(sumOf(figures, "won_cents"))}
          tone="success"
        />
        <SummaryStat label="Avg. cycle" value={averageCycle(figures)} />
      </div>
    </section>
  );
}

interface PipelineChoiceProps {
  pipelines: readonly PipelineRecord[];
  value: PipelineRecord;
  onChange: (id: string) => void;
}

/** Looks like text, and opens the list of pipelines. */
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

/** The average number of days from the creation of a deal until it was won or lost. */
function averageCycle(figures: readonly StageFigures[]): string {
  const ended = sumOf(figures, "ended");
  return ended === 0 ? "—" : `${Math.round(sumOf(figures, "days") / ended)}d`;
}
