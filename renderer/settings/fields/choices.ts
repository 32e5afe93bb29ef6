/** A choice of a custom field that gets another word, while records still hold its old one. */
import type { CustomField } from "../../../bridge/contract/tags.ts";
import { apiClient } from "../../api/client.ts";
import { confirm } from "../../ui/confirm.ts";
import { countOf } from "../../ui/counts.ts";

export interface RenamedChoice {
  from: string;
  to: string;
}

/** Of a list in which one line was written anew; where more differs, nobody can tell which became which. */
export function renamedIn(
  before: readonly string[],
  after: readonly string[],
): RenamedChoice | undefined {
  const gone = before.filter((choice) => !after.includes(choice));
  const added = after.filter((choice) => !before.includes(choice));
  const [from, to] = [gone[0], added[0]];
  const isOne = gone.length === 1 && added.length === 1 && before.length === after.length;
  return isOne && from !== undefined && to !== undefined ? { from, to } : undefined;
}

/** Whether the records that hold the old word get the new one. */
export async function askToFollow(
  { id, entity }: CustomField,
  renamed: RenamedChoice | undefined,
): Promise<RenamedChoice | undefined> {
  if (!renamed) return undefined;
  const count = await apiClient.customFields.countHolding(id, renamed.from).catch(() => 0);
  if (count === 0) return undefined;
  const records = countOf(count, entity, entity === "company" ? "companies" : `${entity}s`);
  const follows = await confirm({
    title: `Change “${renamed.from}” on ${records}, too?`,
    body: `Otherwise they keep “${renamed.from}”, and a filter for “${renamed.to}” doesn't find them.`,
    confirmLabel: "Change them",
    cancelLabel: "Leave them",
    danger: false,
  });
  return follows ? renamed : undefined;
}
