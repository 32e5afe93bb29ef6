/**
 * Gives a request an id, by which the service does it only once. If the reply is lost, users press the button again.
 * Then the same content gets the same id. After a reply, it counts as a new request and gets a new id.
 *
 *   withRequestId(message, (request_id) => workerApi(path, { method: "POST", body: { request_id, ...body } }));
 *
 * `workerApi` does this for each POST that has no id of its own.
 */

import { createHash, randomUUID } from "node:crypto";
import { HOUR_MS } from "../../domain/durations.ts";

/** Later, the same content is a new request. A user may write "On my way" again on the next day. */
const MAX_AGE_MS = HOUR_MS;

let unanswered: { hash: string; id: string; at: number }[] = [];

/** Pass only what the user entered as `content`, because other data may change until the next try. */
export async function withRequestId<Reply>(
  content: unknown,
  send: (id: string, isRepeated: boolean) => Promise<Reply>,
): Promise<Reply> {
  unanswered = unanswered.filter(({ at }) => Math.abs(Date.now() - at) < MAX_AGE_MS);
  const hash = unanswered.length > 0 && hashOf(content);
  const previous = unanswered.find((request) => request.hash === hash);
  unanswered = unanswered.filter((request) => request !== previous);
  const id = previous?.id ?? randomUUID();
  try {
    return await send(id, previous !== undefined);
  } catch (error) {
    if (Object(error).code === "NETWORK") {
      unanswered.push({ hash: hashOf(content), id, at: Date.now() });
    }
    throw error;
  }
}

/** Only hashes are kept, because requests may contain passwords and large files. */
const hashOf = (content: unknown): string =>
  createHash("sha256").update(JSON.stringify(content)).digest("base64");
