/** Finds what audiences use, for when it is renamed or deleted. Tags are stored by name, the others by id. */
import type { AudienceFilter, AudienceRule } from "../../../domain/api/campaigns/audience.ts";
import type { Mention, Names } from "../../core/records/uses.ts";
import { refuse } from "../../core/refusal.ts";
import { update } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { sendSoon, startAt } from "../sending/queue.ts";

const RULE_TARGETS: Partial<Record<AudienceRule["type"], { table: string; by: "id" | "name" }>> = {
  tag: { table: "tags", by: "name" },
  status: { table: "contact_statuses", by: "id" },
  campaign: { table: "campaigns", by: "id" },
};

const excludes = (rule: AudienceRule): boolean =>
  "op" in rule && (rule.op === "has_not" || rule.op === "is_not");

const valuesIn = (rule: AudienceRule): unknown[] => ("value" in rule ? [rule.value].flat() : []);

/** If something that excludes people was deleted, these people would get the campaign. */
export function assertExclusionsExist(db: Db, { all = [], any = [] }: AudienceFilter): void {
  for (const rule of [...all, ...any]) {
    const target = RULE_TARGETS[rule.type];
    if (!target || !excludes(rule)) continue;
    const { table, by } = target;
    const living = `SELECT 1 FROM ${table} WHERE ${by} = ? COLLATE NOCASE AND deleted_at IS NULL`;
    if (valuesIn(rule).every((called) => db.get(living, `${called}`))) continue;
    throw refuse(
      "CONFLICT",
      `Its audience leaves people out by a ${rule.type} that is no longer there. Choose anew who gets it.`,
    );
  }
}

const IS_ACTIVE = "status IN ('scheduled', 'sending')";

export const audienceNames: Names = {
  columns: {
    audience_filter: (mention, { status }) => inFilter(mention, OPEN.includes(`${status}`)),
    audience_before: (mention) => inFilter(mention, false),
  },
  beside: ["status"],
  without: {
    warning: ({ name }) =>
      `The campaign “${name}” goes to nobody until its audience is chosen anew.`,
    stop: (tx, id, isStopped) =>
      void tx.run(
        `UPDATE campaigns SET stopped_in = CASE WHEN ${IS_ACTIVE} THEN status WHEN ? THEN stopped_in END,
           status = iif(${IS_ACTIVE}, 'paused', status) WHERE id = ?`,
        isStopped ? 1n : 0n,
        id,
      ),
    resume(tx, id) {
      const stopped = "SELECT stopped_in, scheduled_at FROM campaigns WHERE id = ?";
      const { stopped_in: status, scheduled_at } = tx.get<Stopped>(stopped, id) as Stopped;
      if (!status) return;
      update(tx, "campaigns", id, { status, stopped_in: null });
      if (status === "sending") sendSoon(tx, id);
      else startAt(tx, id, scheduled_at ?? tx.now);
    },
  },
};

interface Stopped {
  stopped_in: "scheduled" | "sending" | null;
  scheduled_at: string | null;
}

/** A finished campaign no longer needs its audience. */
const OPEN = ["draft", "scheduled", "sending", "paused"];

const inFilter =
  (mention: Mention, isOpen: boolean) =>
  (key: string, value: unknown): unknown => {
    const { thing, given } = mention;
    if (key === "include_contacts" && thing.table === "contacts") {
      return [...new Set((value as string[]).map(given.id))];
    }
    if (key !== "all" && key !== "any") return value;
    const rules = value as AudienceRule[];
    return rules.map((rule) => inRule(mention, rule, isOpen, key === "any" ? rules : [rule]));
  };

/** `alternatives` are the rules of which one is enough: all in an `any` list, otherwise only `rule` itself. */
function inRule(
  { thing, asked, offered, isThere }: Mention,
  rule: AudienceRule,
  isOpen: boolean,
  alternatives: AudienceRule[],
): AudienceRule {
  const target = RULE_TARGETS[rule.type];
  if (target?.table !== thing.table || !("value" in rule)) return rule;
  const hasOtherRule = alternatives.some(
    (other) => RULE_TARGETS[other.type]?.table !== thing.table || valuesIn(other).some(isThere),
  );
  const isAsked = isOpen && (excludes(rule) || !hasOtherRule);
  const next = (isAsked ? asked : offered)[target.by];
  const value = Array.isArray(rule.value) ? rule.value.map(next) : next(rule.value);
  return { ...rule, value } as AudienceRule;
}
