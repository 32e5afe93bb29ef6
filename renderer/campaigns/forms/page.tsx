import { useParams } from "react-router";
import { apiClient } from "../../api/client.ts";
import { nullIfMissing, RecordAbsent } from "../../records/page/absent.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { FormEditor } from "./editor.tsx";

export function FormEditorPage() {
  const { id = "" } = useParams();
  const load = useLoad(() => nullIfMissing(apiClient.forms.submissions(id)), [id]);
  const statuses = useLoad(async () => (await apiClient.contactStatuses.list()).statuses, []);
  const found = load.state === "loaded" && load.value;
  if (!found) {
    return (
      <RecordAbsent load={load} noun="form" list={{ to: "/campaigns/forms", name: "forms" }} />
    );
  }
  return (
    <FormEditor
      key={id}
      stored={found.form}
      submissions={found.submissions}
      statuses={statuses.state === "loaded" ? statuses.value : []}
    />
  );
}
