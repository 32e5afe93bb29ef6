/** Creates tasks after the agent's calls, by the user's rules for each outcome. */

import { z } from "zod";
import { CALL_OUTCOMES, type FollowupRule } from "../../../domain/api/frontdesk.ts";
import { HOUR_MS } from "../../../domain/durations.ts";
import { formatPhone } from "../../../domain/phone.ts";
import { act } from "../../actions.ts";
import type { App } from "../../core/area.ts";
import { readBody, readQuery, text } from "../../core/http/read.ts";
import { mergeWithStored, withBefore } from "../../core/records/changes.ts";
import { insert, type Tx } from "../../core/store/account.ts";
import { actingAs } from "../../core/store/acting.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { timeAfter } from "../../core/store/times.ts";
import type { StoredCall } from "./rows.ts";

const rule = z.object({
  outcome: z.enum(CALL_OUTCOMES),
  action_type: z.literal("create_task", "can only be create_task"),
  action_body: text(500),
  delay_hours: z.number().int().min(0).max(2_160),
  enabled: z.boolean(),
  playbook_key: text(100).nullable().default(null),
});
const scope = z.object({ playbook_key: text(100).optional() });

export function followupRoutes(app: App): void {
  app.get("/followup-rules", (c) => c.json({ rules: rulesWhere(c.var.account, "1") }));

  app.put("/followup-rules", async (c) => {
    const { before, ...body } = await readBody(c, withBefore(rule));
    const [stored] = c.var.account.write((tx) => {
      const { outcome, playbook_key } = body;
      const [known] = rulesWhere(tx, "outcome = ? AND playbook_key IS ?", outcome, playbook_key);
      const fields = known ? mergeWithStored(known, { ...body, before }) : body;
      removeRule(tx, outcome, playbook_key);
      const id = insert(tx, "followup_rules", { ...fields, enabled: Number(fields.enabled) });
      return rulesWhere(tx, "id = ?", id);
    });
    return c.json({ rule: stored });
  });

  app.delete("/followup-rules/:outcome", (c) => {
    const { playbook_key = null } = readQuery(c, scope);
    c.var.account.write((tx) => removeRule(tx, c.req.param("outcome"), playbook_key));
    return c.json({ ok: true });
  });
}

function removeRule(tx: Tx, outcome: string, playbook: string | null): void {
  tx.run("DELETE FROM followup_rules WHERE outcome = ? AND playbook_key IS ?", outcome, playbook);
}

function rulesWhere(db: Db, condition: string, ...args: (string | null)[]): FollowupRule[] {
  return db
    .all<FollowupRule>(
      `SELECT id, outcome, action_type, action_body, delay_hours, enabled, playbook_key
       FROM followup_rules WHERE deleted_at IS NULL AND ${condition} ORDER BY created_at, id`,
      ...args,
    )
    .map((found) => ({ ...found, enabled: Boolean(found.enabled) }));
}

/** Call this in the transaction that finishes the call, so that it happens only once. */
export function followUp(tx: Tx, call: StoredCall, isUrgent: boolean): void {
  const rules = rulesWhere(
    tx,
    "enabled = 1 AND outcome = ? AND (playbook_key IS NULL OR playbook_key = ?)",
    call.outcome,
    call.playbook_key,
  );
  for (const { id, action_body, delay_hours } of rules) {
    addTask(tx, id, call, action_body.trim() || "Follow up on this call", delay_hours);
  }
  // The agent promises this to callers if the owner is notified in time (`urgent.ts`).
  if (isUrgent) addTask(tx, "urgent", call, "Urgent: call back within the hour", 1);
}

function addTask(tx: Tx, rule: string, call: StoredCall, title: string, delay: number): void {
  const by = { kind: "schedule", id: rule, name: "Frontdesk" } as const;
  const stranger = call.contact_id ? "" : formatPhone(call.phone_number);
  act(actingAs(tx, by), "task.create", {
    title: stranger ? `${title} (${stranger})` : title,
    notes: call.summary,
    due_at: timeAfter(call.ended_at ?? tx.now, delay * HOUR_MS),
    contact_id: call.contact_id,
    is_priority: rule === "urgent",
  });
}
