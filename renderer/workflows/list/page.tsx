import { Plus, Sparkles, Workflow } from "lucide-react";
import { useState } from "react";
import { useNavigate, useSearchParams } from "react-router";
import { apiClient } from "../../api/client.ts";
import { FROM_LIST } from "../../records/page/way-back.ts";
import { EmptyState, PageAwaited } from "../../records/page-states.tsx";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { useGrowingList } from "../../ui/use-growing-list.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { useReturn } from "../../ui/use-return.ts";
import { FoldList } from "../fold-row.tsx";
import { WorkflowsHeader } from "../header.tsx";
import { WorkflowQuietHoursPanel } from "./hours.tsx";
import { WorkflowDailyLimitsPanel } from "./limits.tsx";
import { WorkflowRow } from "./row.tsx";
import { WorkflowTemplatePicker } from "./templates.tsx";

/** More than fit in a window. Further rows are drawn while scrolling, because each row has many buttons. */
const BATCH_SIZE = 20;

export function WorkflowsPage() {
  const navigate = useNavigate();
  const load = useLoad(() => apiClient.workflows.list(), []);
  /** Home links to the history of a workflow that keeps failing. */
  const linkedId = useSearchParams()[0].get("history");
  // Draws all rows for a link, because it may lead to the last one.
  const batchSize = linkedId ? Number.POSITIVE_INFINITY : BATCH_SIZE;
  const { drawn, end } = useGrowingList(load.state === "loaded" ? load.value : [], batchSize);
  useReturn(load.reload);
  const [isChoosing, setChoosing] = useState(false);
  const [open, setOpen] = useState(linkedId);
  const [picking, setPicking] = useState<string | null>(null);
  const begin = (query = "") => navigate(`/workflows/new${query}`, FROM_LIST);
  return (
    <div className="flex flex-col gap-4 px-(--content-inset) pt-5 pb-10">
      <WorkflowsHeader
        actions={
          <>
            <SecondaryButton icon={Sparkles} onClick={() => setChoosing(true)}>
              Start from a template
            </SecondaryButton>
            <PrimaryButton type="button" icon={Plus} data-new-action onClick={() => begin()}>
              New workflow
            </PrimaryButton>
          </>
        }
      />
      <div className="grid grid-cols-2 gap-4 max-xl:grid-cols-1">
        <WorkflowQuietHoursPanel />
        <WorkflowDailyLimitsPanel />
      </div>
      {load.state !== "loaded" ? (
        <PageAwaited load={load} />
      ) : load.value.length === 0 ? (
        <EmptyState
          className="mx-0! mt-0!"
          icon={Workflow}
          title="No workflows yet"
          hint="Create one to start automating your CRM."
          actionLabel="New workflow"
          onAction={() => begin()}
        />
      ) : (
        <FoldList label="Workflows">
          {drawn.map((workflow) => (
            <WorkflowRow
              key={workflow.id}
              workflow={workflow}
              isOpen={workflow.id === open}
              onToggle={() => setOpen(workflow.id === open ? null : workflow.id)}
              isLinked={workflow.id === linkedId}
              isPicking={workflow.id === picking}
              onPick={(isPicking) => setPicking(isPicking ? workflow.id : null)}
              onChanged={load.reload}
            />
          ))}
        </FoldList>
      )}
      {end}
      {isChoosing && (
        <WorkflowTemplatePicker
          onClose={() => setChoosing(false)}
          onPick={(id) => begin(`?template=${id}`)}
        />
      )}
    </div>
  );
}
