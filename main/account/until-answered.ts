/**
 * Whoever gets no answer presses the button again, though the service may have done what was asked. So a request keeps its id
 * until it has an answer; after that the same words ask for something new:
 *
 *   untilAnswered(message, (request_id) => workerApi(path, { method: "POST", body: { request_id, ...body } }));
 *
 * `workerApi` does it for each POST that brings no id of its own.
 */

import { createHash, randomUUID } from "node:crypto";
import { HOUR_MS } from "../../domain/durations.ts";

/** Who writes "On my way" on the next day, too, means another message. */
const SAME_ATTEMPT = HOUR_MS;

let unanswered: { asked: string; id: string; at: number }[] = [];

/** `asked` is all that makes it the same request: what the user typed, never what was looked up for it. */
export async function untilAnswered<Reply>(
  asked: unknown,
  send: (id: string, isAgain: boolean) => Promise<Reply>,
): Promise<Reply> {
  unanswered = unanswered.filter(({ at }) => Math.abs(Date.now() - at) < SAME_ATTEMPT);
  const name = unanswered.length > 0 && nameOf(asked);
  const before = unanswered.find((one) => one.asked === name);
  unanswered = unanswered.filter((one) => one !== before);
  const id = before?.id ?? randomUUID();
  try {
    return await send(id, before !== undefined);
  } catch (error) {
    if (Object(error).code === "NETWORK") {
      unanswered.push({ asked: nameOf(asked), id, at: Date.now() });
    }
    throw error;
  }
}

/** Requests may hold passwords, and files of many megabytes. */
const nameOf = (asked: unknown): string =>
  createHash("sha256").update(JSON.stringify(asked)).digest("base64");
