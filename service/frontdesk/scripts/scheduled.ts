/** Scheduled calls by the agent. */
import { z } from "zod";
import type { ScheduledCall } from "../../../domain/api/frontdesk.ts";
import type { App } from "../../core/area.ts";
import { readBody, text } from "../../core/http/read.ts";
import { unreachedParty } from "../../core/jobs/attempt.ts";
import { type JobHandler, schedule, unschedule } from "../../core/jobs/jobs.ts";
import { Refusal } from "../../core/refusal.ts";
import { insert, type Tx, update } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { admit } from "../../sending/gate.ts";
import { assertReady } from "../agent/readiness.ts";
import { callContact, contactFor } from "../calls/outgoing.ts";

const KIND = "frontdesk.call";
/** Later, nobody expects the call any more. */
const MAX_DELAY_MS = 15 * 60_000;

const newCall = z.object({
  contact_id: text(100),
  playbook_key: text(100).nullable().default(null),
  scheduled_at: z.iso
    .datetime({ offset: true, error: "is no time" })
    .transform((time) => new Date(time).toISOString()),
});

export function scheduledCallRoutes(app: App): void {
  app.get("/scheduled-calls", (c) => c.json({ scheduled: scheduledWhere(c.var.account, "1") }));

  app.post("/scheduled-calls", async (c) => {
    const call = await readBody(c, newCall);
    return c.json({ scheduled: c.var.account.write((tx) => planCall(tx, call)) }, 201);
  });

  app.delete("/scheduled-calls/:id", (c) => {
    const id = c.req.param("id");
    c.var.account.write((tx) => {
      unschedule(tx, KIND, id);
      tx.run(
        "UPDATE scheduled_calls SET status = 'canceled' WHERE id = ? AND status = 'scheduled'",
        id,
      );
    });
    return c.json({ ok: true });
  });
}

function planCall(tx: Tx, call: z.output<typeof newCall>): ScheduledCall {
  assertReady(tx);
  const { phone: to } = contactFor(tx, call.contact_id);
  const scheduled_at = admit(tx, { channel: "call", to, at: call.scheduled_at });
  const id = insert(tx, "scheduled_calls", { ...call, scheduled_at });
  schedule(tx, { kind: KIND, key: id, dueAt: scheduled_at, payload: { id } });
  return scheduledWhere(tx, "id = ?", id)[0] as ScheduledCall;
}

const scheduledWhere = (db: Db, condition: string, ...args: string[]): ScheduledCall[] =>
  db.all(
    `SELECT id, contact_id, playbook_key, scheduled_at, status, error_message FROM scheduled_calls
     WHERE deleted_at IS NULL AND ${condition} ORDER BY scheduled_at, id`,
    ...args,
  );

export const placeCallJob: JobHandler<{ id: string }> = {
  async run({ service, account, payload: { id }, job, handOver }) {
    const [call] = scheduledWhere(account, "id = ? AND status = 'scheduled'", id);
    if (!call) return;
    const failed = (error_message: string) => (tx: Tx) =>
      update(tx, "scheduled_calls", id, { status: "failed", error_message });
    if (account.now().getTime() - Date.parse(call.scheduled_at) > MAX_DELAY_MS) {
      const { party } = job;
      return failed(party ? `${party} took no calls.` : "Halvery wasn't running at that time.");
    }
    const { contact_id, playbook_key: playbook } = call;
    try {
      await handOver(() => callContact(service, account, { contact_id, playbook }));
      return (tx) => update(tx, "scheduled_calls", id, { status: "placed" });
    } catch (error) {
      const isOpen = !(error instanceof Refusal) || error.code === "MAYBE_SENT";
      if (isOpen || unreachedParty(error)) throw error;
      return failed(error.message);
    }
  },
  uncertain: (tx, { id }) =>
    update(tx, "scheduled_calls", id, {
      status: "failed",
      error_message: "Nobody knows whether this call was placed. Look at the call log.",
    }),
};
