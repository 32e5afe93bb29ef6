import { useState } from "react";
import type { DealStageRecord, PipelineRecord } from "../../../domain/api/deals.ts";
import { apiClient } from "../../api/client.ts";
import { confirmDelete } from "../../records/confirm-delete.ts";
import type { SaveFields } from "../../records/form/use-fields.ts";
import {
  loadLastPipelineId,
  pickPipeline,
  saveLastPipelineId,
  stagesOf,
} from "../../records/pipelines.ts";
import { SettingsSection } from "../../ui/page.tsx";
import { SortableList, withNewOrder } from "../sortable-list.tsx";
import { useSettingsData } from "../use-settings-data.tsx";
import { MoveDealsDialog } from "./move-deals-dialog.tsx";
import { NewStageForm } from "./new-stage-form.tsx";
import { PipelineBar } from "./pipeline-bar.tsx";
import { type CountedStage, StageRow } from "./stage-row.tsx";

interface Setup {
  stages: CountedStage[];
  pipelines: PipelineRecord[];
}

/** A stage that can't be deleted until its deals are moved. */
interface StageInUse {
  stage: CountedStage;
  deals: number;
}

export function DealStagesSettings() {
  const { data, change, state } = useSettingsData(readSetup);
  const { stages, pipelines } = data ?? { stages: [], pipelines: [] };
  const [chosenId, setChosenId] = useState(loadLastPipelineId);
  const [editing, setEditing] = useState<string | null>(null);
  const [stageInUse, setStageInUse] = useState<StageInUse | null>(null);
  const pipeline = pickPipeline(pipelines, chosenId);
  const shown = stagesOf(pipeline, stages, pipelines).toSorted((a, b) => a.position - b.position);

  function choose(id: string) {
    saveLastPipelineId(id);
    setChosenId(id);
  }

  const update = ({ id }: CountedStage, save: SaveFields<DealStageRecord>, messages: Messages) =>
    change(() => save((fields) => apiClient.deals.stages.update(id, fields)), messages);

  /** Deletes an empty stage without a question, unless something else uses it, such as a workflow. */
  async function confirmRemove(stage: CountedStage) {
    const isSure =
      stage.deal_count > 0 ||
      (await confirmDelete({
        title: `Delete stage "${stage.name}"?`,
        deleting: { kind: "deal_stages", ids: [stage.id] },
        onlyWithConsequences: true,
      }));
    if (isSure) await remove(stage);
  }

  async function remove(stage: CountedStage, target?: string) {
    const deleted = await change(() => apiClient.deals.stages.delete(stage.id, target), {
      done: `Deleted stage "${stage.name}".`,
      // No "Undo" after moving the deals, because they would stay in the other stage.
      deletes: target ? undefined : { kind: "deal_stages", id: stage.id, isUnasked: true },
      failed: "Failed to delete stage.",
      onRefused({ code, count }) {
        if (code !== "DEAL_STAGE_IN_USE") return false;
        setStageInUse({ stage, deals: count ?? stage.deal_count });
        return true;
      },
    });
    if (deleted) setStageInUse(null);
  }

  return (
    <SettingsSection
      title="Deal stages"
      sub="Pipeline stages used on the Deals board. Drag to reorder. Mark one stage as Won and one as Lost to track outcomes."
    >
      {pipeline && (
        <PipelineBar
          pipelines={pipelines}
          pipeline={pipeline}
          onChoose={choose}
          onDeleted={() => setChosenId(null)}
          change={change}
        />
      )}
      <NewStageForm
        stages={shown}
        onCreate={(fields) =>
          change(
            () =>
              apiClient.deals.stages.create({
                ...fields,
                ...(pipeline && { pipeline_id: pipeline.id }),
              }),
            { done: "Stage added.", failed: "Failed to create stage.", itemName: fields.name },
          )
        }
      />
      {state ??
        (shown.length === 0 ? (
          <p className="mt-4 rounded-lg border border-line px-6 py-3.5 text-second">
            No stages yet. Stages are the columns of your pipeline — the steps a deal moves through
            from first contact to won or lost. Name them after how you actually work. Add one above.
          </p>
        ) : (
          <div className="mt-4">
            <SortableList
              items={shown}
              onReorder={(ids) =>
                change(() => apiClient.deals.stages.reorder(ids), {
                  failed: "Reorder failed.",
                  applyNow: (setup) => ({ ...setup, stages: withNewOrder(setup.stages, ids) }),
                })
              }
            >
              {(stage) => (
                <StageRow
                  stage={stage}
                  isEdited={stage.id === editing}
                  onEdit={() => setEditing(stage.id)}
                  onClose={() => setEditing(null)}
                  onUpdate={(save, messages) => update(stage, save, messages)}
                  onDelete={() => confirmRemove(stage)}
                />
              )}
            </SortableList>
          </div>
        ))}
      {stageInUse && (
        <MoveDealsDialog
          {...stageInUse}
          others={shown.filter(({ id }) => id !== stageInUse.stage.id)}
          onCancel={() => setStageInUse(null)}
          onConfirm={(target) => remove(stageInUse.stage, target)}
        />
      )}
    </SettingsSection>
  );
}

type Messages = { done?: string; failed: string };

async function readSetup(): Promise<Setup> {
  const [stages, usage, pipelines] = await Promise.all([
    apiClient.deals.stages.list(),
    apiClient.deals.stages.usage(),
    apiClient.deals.pipelines.list().catch(() => []),
  ]);
  const deals = new Map(usage.map(({ id, deal_count }) => [id, deal_count]));
  return {
    pipelines,
    stages: stages.map((stage) => ({ ...stage, deal_count: deals.get(stage.id) ?? 0 })),
  };
}
