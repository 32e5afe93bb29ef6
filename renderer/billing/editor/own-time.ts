/** Worked time is billed only to its own customer. So if the user chooses another customer, these lines have to go. */
import { timeEntries } from "../../api/time-entries.ts";
import type { BilledRecord, EditorLine } from "./values.ts";

/**
 * Returns the lines with worked time of other customers. `draft` is the id of the stored draft, whose time no longer
 * counts as unbilled.
 */
export async function linesOfOthers(
  lines: readonly EditorLine[],
  { kind, id }: BilledRecord,
  draft?: string,
): Promise<EditorLine[]> {
  const worked = lines.filter(({ timeEntry }) => timeEntry);
  if (worked.length === 0) return [];
  const filter = { [`${kind}_id`]: id };
  const lists = await Promise.all([
    timeEntries.list({ ...filter, status: "unbilled" }),
    ...(draft ? [timeEntries.list({ ...filter, invoice_id: draft })] : []),
  ]);
  const customerTime = new Set(lists.flatMap(({ entries }) => entries.map((entry) => entry.id)));
  return worked.filter(({ timeEntry }) => !customerTime.has(timeEntry ?? ""));
}
