/** Shows the stages of the deal's pipeline. A click on one moves the deal there. */
import type { Deal, DealStageRecord, PipelineRecord } from "../../../domain/api/deals.ts";
import { SectionLabel } from "../../records/page/panel.tsx";
import { isOpen } from "../../records/pipelines.ts";
import { classes } from "../../ui/classes.ts";
import { ColourDot } from "../../ui/pill.tsx";
import { PipelineChoice } from "../summary.tsx";

interface StageBarProps {
  deal: Deal;
  /** The stages of the deal's own pipeline. `stages` holds those of all pipelines. */
  pipelineStages: readonly DealStageRecord[];
  stages: readonly DealStageRecord[];
  pipeline: PipelineRecord | null;
  pipelines: readonly PipelineRecord[];
  onMove: (deal: Deal, stage: DealStageRecord) => void;
}

export function StageBar(props: StageBarProps) {
  const { deal, pipelineStages, stages, pipeline, pipelines, onMove } = props;

  function moveToPipeline(id: string) {
    const newStages = stages.filter((stage) => stage.pipeline_id === id);
    const stage = newStages.find(isOpen) ?? newStages[0];
    if (stage) onMove(deal, stage);
  }
  return (
    <section>
      <div className="flex items-baseline justify-between text-small">
        <SectionLabel>Stage</SectionLabel>
        {pipeline && pipelines.length > 1 && (
          <PipelineChoice pipelines={pipelines} value={pipeline} onChange={moveToPipeline} />
        )}
      </div>
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset would bring a border and a legend of its own */}
      <div role="group" aria-label="Stage" className="flex flex-wrap rounded-md bg-fill p-0.5">
        {pipelineStages.map((stage) => {
          const isCurrent = stage.id === deal.stage_id;
          return (
            <button
              key={stage.id}
              type="button"
              aria-pressed={isCurrent}
              onClick={() => onMove(deal, stage)}
              className={classes(
                "flex h-7.5 max-w-full flex-auto items-center justify-center gap-1.5 whitespace-nowrap rounded-[calc(var(--r)-1px)] border px-1.5 font-medium text-small",
                isCurrent
                  ? "border-edge bg-sheet text-ink"
                  : "border-transparent text-second hover:text-ink",
              )}
            >
              <ColourDot color={stage.color || "var(--muted)"} />
              <span className="truncate">{stage.name}</span>
            </button>
          );
        })}
      </div>
    </section>
  );
}
