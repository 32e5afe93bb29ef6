import { apiClient } from "../../../api/client.ts";
import { SelectInput } from "../../../ui/input.tsx";
import { reachWords } from "../../../ui/reach-note.tsx";
import { useLoad } from "../../../ui/use-load.ts";
import { asText, useBlockForm } from "./form.ts";

export function FormLink() {
  const { props, patch } = useBlockForm();
  const load = useLoad(async () => (await apiClient.forms.list()).forms, []);
  if (load.state !== "loaded" || load.value.length === 0) return null;
  const chosen = load.value.find(({ url }) => url === asText(props.url));
  return (
    <>
      <SelectInput
        aria-label="Link to one of your forms"
        value={chosen?.url ?? ""}
        onChange={({ target }) => target.value && patch({ url: target.value })}
      >
        <option value="">Or link to one of your forms…</option>
        {load.value.map((form) => (
          <option key={form.id} value={form.url}>
            {form.name}
          </option>
        ))}
      </SelectInput>
      {chosen && chosen.reach !== "everybody" && (
        <p className="text-small text-warning">
          This form opens {reachWords(chosen.reach)} only, not for who gets the email.
        </p>
      )}
    </>
  );
}
