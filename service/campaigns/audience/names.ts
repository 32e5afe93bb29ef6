/** How audiences call tags by their names, and statuses, campaigns and people by their ids. */
import type { AudienceFilter, AudienceRule } from "../../../domain/api/campaigns/audience.ts";
import type { Mention, Names } from "../../ground/records/naming.ts";
import { refuse } from "../../ground/refusal.ts";
import { update } from "../../ground/store/account.ts";
import type { Db } from "../../ground/store/sqlite.ts";
import { sendSoon, startAt } from "../sending/queue.ts";

const RULES: Partial<Record<AudienceRule["type"], { table: string; by: "id" | "name" }>> = {
  tag: { table: "tags", by: "name" },
  status: { table: "contact_statuses", by: "id" },
  campaign: { table: "campaigns", by: "id" },
};

const keepsOut = (rule: AudienceRule): boolean =>
  "op" in rule && (rule.op === "has_not" || rule.op === "is_not");

const namesIn = (rule: AudienceRule): unknown[] => ("value" in rule ? [rule.value].flat() : []);

/** Refuses an audience that leaves people out by something that is gone: it would let them in. */
export function assertNamed(db: Db, { all = [], any = [] }: AudienceFilter): void {
  for (const rule of [...all, ...any]) {
    const named = RULES[rule.type];
    if (!named || !keepsOut(rule)) continue;
    const { table, by } = named;
    const living = `SELECT 1 FROM ${table} WHERE ${by} = ? COLLATE NOCASE AND deleted_at IS NULL`;
    if (namesIn(rule).every((called) => db.get(living, `${called}`))) continue;
    throw refuse(
      "CONFLICT",
      `Its audience leaves people out by a ${rule.type} that is no longer there. Choose anew who gets it.`,
    );
  }
}

const AT_WORK = "status IN ('scheduled', 'sending')";

export const audienceNames: Names = {
  columns: {
    audience_filter: (mention, { status }) => inFilter(mention, OPEN.includes(`${status}`)),
    audience_before: (mention) => inFilter(mention, false),
  },
  beside: ["status"],
  without: {
    told: ({ name }) => `The campaign “${name}” goes to nobody until its audience is chosen anew.`,
    stop: (tx, id, isStopped) =>
      void tx.run(
        `UPDATE campaigns SET stopped_in = CASE WHEN ${AT_WORK} THEN status WHEN ? THEN stopped_in END,
           status = iif(${AT_WORK}, 'paused', status) WHERE id = ?`,
        isStopped ? 1n : 0n,
        id,
      ),
    goOn(tx, id) {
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

/** A campaign that has gone out needs its audience no more. */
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

/** `enough` holds the rules of which any will do. */
function inRule(
  { thing, asked, offered, isThere }: Mention,
  rule: AudienceRule,
  isOpen: boolean,
  enough: AudienceRule[],
): AudienceRule {
  const named = RULES[rule.type];
  if (named?.table !== thing.table || !("value" in rule)) return rule;
  const goesOn = enough.some(
    (one) => RULES[one.type]?.table !== thing.table || namesIn(one).some(isThere),
  );
  const isAsked = isOpen && (keepsOut(rule) || !goesOn);
  const next = (isAsked ? asked : offered)[named.by];
  const value = Array.isArray(rule.value) ? rule.value.map(next) : next(rule.value);
  return { ...rule, value } as AudienceRule;
}
