/** Repeats webhooks that didn't reach the server. The run waits for that, or continues and shows the result later. */
import { type JobHandler, schedule } from "../../core/jobs/jobs.ts";
import {
  type Answer,
  type Post,
  RETRY_DELAYS_MS,
  sendWebhook,
} from "../../core/providers/webhooks.ts";
import { Refusal } from "../../core/refusal.ts";
import type { Tx } from "../../core/store/account.ts";
import { findRun, type Outcome } from "../runs.ts";
import { correctResult } from "../sent-messages.ts";
import { done } from "./context.ts";

/** Returns undefined if the request may have arrived, or was tried often enough. */
export const retryDelay = (error: unknown, tries: number): number | undefined =>
  error instanceof Refusal && error.code === "WEBHOOK_FAILED" ? RETRY_DELAYS_MS[tries] : undefined;

export function outcomeOf({ url, method }: Post, { status, reply }: Answer): Outcome {
  const output = { url, method, status_code: status, response_body: reply };
  if (status >= 200 && status < 300) return done(`HTTP ${status}`, output);
  const error = `${new URL(url).host} answered with HTTP ${status}.`;
  return { status: "failed", detail: null, error, output };
}

interface PostRetry {
  run: string;
  step: string;
  wanted: Post;
  tries: number;
}

export function postLater(tx: Tx, retry: PostRetry, wait: number): void {
  const key = `${retry.run} ${retry.step}`;
  const lane = `posting to ${new URL(retry.wanted.url).host}`;
  schedule(tx, { kind: "workflows.post", key, dueAt: wait, payload: retry, lane });
}

export const postJob: JobHandler<PostRetry> = {
  async run({ service, payload, handOver }) {
    const { wanted, tries } = payload;
    try {
      const answer = await handOver(() => sendWebhook(service, wanted));
      return (tx) => correctStep(tx, payload, outcomeOf(wanted, answer));
    } catch (error) {
      if (!(error instanceof Refusal) || error.code === "MAYBE_SENT") throw error;
      const wait = retryDelay(error, tries);
      if (wait !== undefined) return (tx) => postLater(tx, { ...payload, tries: tries + 1 }, wait);
      return (tx) =>
        correctStep(tx, payload, { status: "failed", detail: null, error: error.message });
    }
  },
  uncertain: (tx, retry) =>
    correctStep(tx, retry, {
      status: "failed",
      detail: null,
      error: "It may have arrived, or not.",
    }),
};

function correctStep(
  tx: Tx,
  { run: id, step }: PostRetry,
  { output: _, ...result }: Outcome,
): void {
  const run = findRun(tx, id);
  if (run) correctResult(tx, run, step, result);
}
