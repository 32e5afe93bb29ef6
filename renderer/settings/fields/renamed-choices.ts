import type { CustomField } from "../../../bridge/contract/tags.ts";
import type { RenamedChoice } from "../../../domain/choices.ts";
import { apiClient } from "../../api/client.ts";
import { confirm } from "../../ui/confirm.ts";
import { countOf } from "../../ui/counts.ts";

/** Asks for each renamed option whether to update the records that have it. Returns the confirmed ones. */
export async function askToUpdateRecords(
  { id, entity }: CustomField,
  renamed: readonly RenamedChoice[],
): Promise<RenamedChoice[]> {
  const confirmed: RenamedChoice[] = [];
  for (const choice of renamed) {
    const { from, to } = choice;
    const count = await apiClient.customFields.countHolding(id, from).catch(() => 0);
    if (count === 0) continue;
    const records = countOf(count, entity, entity === "company" ? "companies" : `${entity}s`);
    const isSure = await confirm({
      title: `Change “${from}” on ${records}, too?`,
      body: `Otherwise they keep “${from}”, and a filter for “${to}” doesn't find them.`,
      confirmLabel: "Change them",
      cancelLabel: "Leave them",
      danger: false,
    });
    if (isSure) confirmed.push(choice);
  }
  return confirmed;
}
