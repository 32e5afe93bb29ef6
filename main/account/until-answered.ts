/**
 * Whoever gets no answer presses Send again, though the service may have had the message. So a request keeps its id until
 * it has an answer; after that the same words are a new message:
 *
 *   untilAnswered(message, (request_id) => workerApi(path, { method: "POST", body: { request_id, ...body } }));
 */
import { randomUUID } from "node:crypto";
import { isDeepStrictEqual } from "node:util";
import { WorkerApiError } from "./worker-api.ts";

/** Who writes "On my way" on the next day, too, means another message. */
const SAME_ATTEMPT = 3_600_000;

let unanswered: { asked: unknown; id: string; at: number }[] = [];

/** `asked` is all that makes it the same request: what the user typed, never what was looked up for it. */
export async function untilAnswered<Reply>(
  asked: unknown,
  send: (id: string, isAgain: boolean) => Promise<Reply>,
): Promise<Reply> {
  unanswered = unanswered.filter(({ at }) => Math.abs(Date.now() - at) < SAME_ATTEMPT);
  const place = unanswered.findIndex((one) => isDeepStrictEqual(one.asked, asked));
  const [before] = place < 0 ? [] : unanswered.splice(place, 1);
  const id = before?.id ?? randomUUID();
  try {
    return await send(id, before !== undefined);
  } catch (error) {
    if (error instanceof WorkerApiError && error.code === "NETWORK") {
      unanswered.push({ asked, id, at: Date.now() });
    }
    throw error;
  }
}
