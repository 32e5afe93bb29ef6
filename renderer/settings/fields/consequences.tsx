/** Warns what else will stop working when this is deleted, such as workflows that use a tag. */
import type { PlannedDeletion } from "../../../domain/api/records.ts";
import { consequencesOf } from "../../records/confirm-delete.ts";
import { useLoad } from "../../ui/use-load.ts";

export function Consequences({ kind, ids: [id = ""], next }: PlannedDeletion) {
  const load = useLoad(() => consequencesOf({ kind, ids: [id], next }), [kind, id, next]);
  if (load.state !== "loaded" || load.value.length === 0) return null;
  return <p className="w-full whitespace-pre-line text-second">{load.value.join("\n")}</p>;
}
