import { Plus } from "lucide-react";
import { useState } from "react";
import type { PipelineRecord } from "../../../domain/api/deals.ts";
import { changeFrom } from "../../../domain/changes.ts";
import { apiClient } from "../../api/client.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { confirm } from "../../ui/confirm.ts";
import { SelectInput } from "../../ui/input.tsx";
import type { Change } from "../use-settings-data.tsx";
import { type NewPipeline, PipelineDialog } from "./pipeline-dialog.tsx";

interface PipelineBarProps<Setup> {
  pipelines: readonly PipelineRecord[];
  pipeline: PipelineRecord;
  onChoose: (id: string) => void;
  onDeleted: () => void;
  change: Change<Setup>;
}

export function PipelineBar<Setup>(props: PipelineBarProps<Setup>) {
  const { pipelines, pipeline, onChoose, onDeleted, change } = props;
  const [dialog, setDialog] = useState<"new" | "rename" | null>(null);

  async function remove() {
    const { id, name } = pipeline;
    const isSure = await confirm({
      title: `Delete pipeline "${name}"?`,
      body: "Its stages go with it. A pipeline that still has deals is not deleted.",
      confirmLabel: "Delete",
      danger: true,
    });
    if (!isSure) return;
    const deleted = await change(() => apiClient.deals.pipelines.delete(id), {
      done: `Deleted "${name}".`,
      failed: "Delete failed.",
    });
    if (deleted) onDeleted();
  }

  async function create(fields: NewPipeline) {
    const created = await apiClient.deals.pipelines.create(fields);
    onChoose(created.id);
    return created;
  }
  const failed = "Could not save the pipeline.";

  return (
    <div className="mb-3 flex flex-wrap items-center gap-2">
      <span className="text-second">Pipeline</span>
      {pipelines.length > 1 ? (
        <SelectInput
          aria-label="Pipeline"
          value={pipeline.id}
          onChange={({ target }) => onChoose(target.value)}
          className="w-44!"
        >
          {pipelines.map(({ id, name }) => (
            <option key={id} value={id}>
              {name}
            </option>
          ))}
        </SelectInput>
      ) : (
        <span className="mr-1 max-w-60 truncate font-semibold">{pipeline.name}</span>
      )}
      <SecondaryButton onClick={() => setDialog("rename")}>Rename</SecondaryButton>
      {!pipeline.is_default && <SecondaryButton onClick={remove}>Delete</SecondaryButton>}
      <SecondaryButton icon={Plus} onClick={() => setDialog("new")} className="ml-auto">
        New pipeline
      </SecondaryButton>
      {dialog && (
        <PipelineDialog
          pipeline={dialog === "rename" ? pipeline : null}
          onClose={() => setDialog(null)}
          onSave={({ name, template }) =>
            dialog === "rename"
              ? change(
                  () =>
                    apiClient.deals.pipelines.update(pipeline.id, changeFrom(pipeline, { name })),
                  { failed },
                )
              : change(() => create({ name, template }), {
                  done: (created) => `Pipeline "${created.name}" added.`,
                  failed,
                })
          }
        />
      )}
    </div>
  );
}
