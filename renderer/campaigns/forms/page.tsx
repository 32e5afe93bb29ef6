/** The page of one lead form. */
import { useParams } from "react-router";
import { apiClient } from "../../api/client.ts";
import { PageAwaited } from "../../records/page-states.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { FormEditor } from "./editor.tsx";

export function FormEditorPage() {
  const { id = "" } = useParams();
  const load = useLoad(() => apiClient.forms.submissions(id), [id]);
  const statuses = useLoad(async () => (await apiClient.contactStatuses.list()).statuses, []);
  if (load.state !== "there") return <PageAwaited load={load} />;
  return (
    <FormEditor
      key={id}
      stored={load.value.form}
      submissions={load.value.submissions}
      statuses={statuses.state === "there" ? statuses.value : []}
    />
  );
}
