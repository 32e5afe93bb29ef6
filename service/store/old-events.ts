/** Events have done their work within days, and carry copies of records that may be gone. Each day the old ones go. */
import { setImmediate } from "node:timers/promises";
import { type JobHandlers, schedule } from "../jobs/jobs.ts";
import type { Step } from "./steps.ts";

const KIND = "events.forget";
const DAY = 24 * 3_600_000;
const KEPT = 30 * DAY;
const BATCH = 2_000;

/** Every account has the job from its start, and the job schedules itself anew. */
export const oldEventsStep: Step = {
  name: "store:2",
  run: `INSERT INTO jobs (id, kind, key, due_at, payload, created_at) VALUES ('${KIND}', '${KIND}', '', '', '{}', '')`,
};

export const oldEventsJobs: JobHandlers = {
  [KIND]: {
    async run(account) {
      const now = account.now().getTime();
      const old = new Date(now - KEPT).toISOString();
      const forgetSome = () =>
        account.write((tx) =>
          tx.run(
            `DELETE FROM events WHERE id IN (SELECT id FROM events WHERE created_at < ? LIMIT ${BATCH})`,
            old,
          ),
        );
      while (forgetSome() > 0) await setImmediate();
      const dueAt = new Date(now + DAY).toISOString();
      account.write((tx) => schedule(tx, { kind: KIND, key: "", dueAt }));
    },
  },
};
