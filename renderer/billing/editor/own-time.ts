/** Worked time is billed to whom it was for: whoever takes another customer's place doesn't get their hours. */
import { timeEntries } from "../../api/time-entries.ts";
import type { BilledRecord, EditorLine } from "./values.ts";

/** Of these lines, those with time of others. `draft` holds what is on it already. */
export async function linesOfOthers(
  lines: readonly EditorLine[],
  { kind, id }: BilledRecord,
  draft?: string,
): Promise<EditorLine[]> {
  const worked = lines.filter(({ timeEntry }) => timeEntry);
  if (worked.length === 0) return [];
  const whose = { [`${kind}_id`]: id };
  const lists = await Promise.all([
    timeEntries.list({ ...whose, status: "unbilled" }),
    ...(draft ? [timeEntries.list({ ...whose, invoice_id: draft })] : []),
  ]);
  const theirs = new Set(lists.flatMap(({ entries }) => entries.map((entry) => entry.id)));
  return worked.filter(({ timeEntry }) => !theirs.has(timeEntry ?? ""));
}
