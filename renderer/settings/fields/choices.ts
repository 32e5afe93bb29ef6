/** Choices of a custom field that get another word, while records still hold their old one. */
import type { CustomField } from "../../../bridge/contract/tags.ts";
import type { RenamedChoice } from "../../../domain/choices.ts";
import { apiClient } from "../../api/client.ts";
import { confirm } from "../../ui/confirm.ts";
import { countOf } from "../../ui/counts.ts";

/** Asks about each that records hold, and returns those whose records get the new word. */
export async function askToFollow(
  { id, entity }: CustomField,
  renamed: readonly RenamedChoice[],
): Promise<RenamedChoice[]> {
  const follows: RenamedChoice[] = [];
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
    if (isSure) follows.push(choice);
  }
  return follows;
}
