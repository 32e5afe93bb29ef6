import { useParams, useSearchParams } from "react-router";
import { apiClient } from "../../api/client.ts";
import { nullIfMissing, RecordAbsent } from "../../records/page/absent.tsx";
import { PageAwaited } from "../../records/page-states.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { copyOf, draftOf, templateDraft } from "./draft.ts";
import { WorkflowEditor } from "./editor.tsx";

export function WorkflowPage() {
  const { id = "" } = useParams();
  const load = useLoad(() => nullIfMissing(apiClient.workflows.get(id)), [id]);
  const workflow = load.state === "loaded" && load.value;
  if (!workflow) {
    return (
      <RecordAbsent load={load} noun="workflow" list={{ to: "/workflows", name: "workflows" }} />
    );
  }
  return (
    <WorkflowEditor key={id} name={`workflow ${id}`} start={draftOf(workflow)} stored={workflow} />
  );
}

export function NewWorkflowPage() {
  const [query] = useSearchParams();
  const copied = query.get("copy");
  const template = query.get("template");
  const load = useLoad(
    async () => (copied ? copyOf(await apiClient.workflows.get(copied)) : templateDraft(template)),
    [copied, template],
  );
  if (load.state !== "loaded") return <PageAwaited load={load} />;
  return (
    <WorkflowEditor
      key={`${copied} ${template}`}
      name={["new workflow", copied, template].filter(Boolean).join(" ")}
      start={load.value}
      stored={null}
    />
  );
}
