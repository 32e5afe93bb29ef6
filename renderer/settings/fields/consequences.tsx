/** What else will happen when this is deleted, under a question that is asked in its place. */
import type { Deleting } from "../../../domain/api/records.ts";
import { consequencesOf } from "../../records/confirm-delete.ts";
import { useLoad } from "../../ui/use-load.ts";

export function Consequences({ kind, ids: [id = ""], next }: Deleting) {
  const told = useLoad(() => consequencesOf({ kind, ids: [id], next }), [kind, id, next]);
  if (told.state !== "loaded" || told.value.length === 0) return null;
  return <p className="w-full whitespace-pre-line text-second">{told.value.join("\n")}</p>;
}
