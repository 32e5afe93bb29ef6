/**
 * Posts of workflows. One that surely reached nobody is tried again as webhooks are: its run waits for it, or goes on and
 * says later how that ended.
 */
import { type JobHandler, schedule } from "../../ground/jobs/jobs.ts";
import { type Answer, type Post, post, TRIED_AFTER } from "../../ground/providers/webhooks.ts";
import { Refusal } from "../../ground/refusal.ts";
import type { Tx } from "../../ground/store/account.ts";
import { findRun, type Outcome } from "../runs.ts";
import { correct } from "../sent.ts";
import { done } from "./acting.ts";

/** Undefined where it may have arrived, or has been tried for long enough. */
export const waitAfter = (error: unknown, tries: number): number | undefined =>
  error instanceof Refusal && error.code === "WEBHOOK_FAILED" ? TRIED_AFTER[tries] : undefined;

export function outcomeOf({ url, method }: Post, { status, reply }: Answer): Outcome {
  const output = { url, method, status_code: status, response_body: reply };
  if (status >= 200 && status < 300) return done(`HTTP ${status}`, output);
  const error = `${new URL(url).host} answered with HTTP ${status}.`;
  return { status: "failed", detail: null, error, output };
}

interface Waiting {
  run: string;
  step: string;
  wanted: Post;
  tries: number;
}

export function postLater(tx: Tx, waiting: Waiting, wait: number): void {
  const key = `${waiting.run} ${waiting.step}`;
  const lane = `posting to ${new URL(waiting.wanted.url).host}`;
  schedule(tx, { kind: "workflows.post", key, dueAt: wait, payload: waiting, lane });
}

export const postJob: JobHandler<Waiting> = {
  async run({ service, payload, handOver }) {
    const { wanted, tries } = payload;
    try {
      const answer = await handOver(() => post(service, wanted));
      return (tx) => tell(tx, payload, outcomeOf(wanted, answer));
    } catch (error) {
      if (!(error instanceof Refusal) || error.code === "MAYBE_SENT") throw error;
      const wait = waitAfter(error, tries);
      if (wait !== undefined) return (tx) => postLater(tx, { ...payload, tries: tries + 1 }, wait);
      return (tx) => tell(tx, payload, { status: "failed", detail: null, error: error.message });
    }
  },
  uncertain: (tx, waiting) =>
    tell(tx, waiting, { status: "failed", detail: null, error: "It may have arrived, or not." }),
};

function tell(tx: Tx, { run: id, step }: Waiting, { output: _, ...result }: Outcome): void {
  const run = findRun(tx, id);
  if (run) correct(tx, run, step, result);
}
