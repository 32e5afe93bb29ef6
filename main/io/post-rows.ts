/** Sends rows that are JSON already, so that they needn't be parsed here. */
import { randomUUID } from "node:crypto";
import { setTimeout as pause } from "node:timers/promises";
import { NO_REPLY } from "../../bridge/contract/import.ts";
import { type JsonPieces, WorkerApiError, workerApi } from "../account/worker-api.ts";

export function postRows<Reply>(path: string, rows: Uint8Array, fields: object): Promise<Reply> {
  return workerApi<Reply>(path, { method: "POST", body: jsonWith(fields, "rows", () => [rows]) });
}

/** Adds a field whose value is JSON already. */
export function jsonWith(
  fields: object,
  name: string,
  value: () => Iterable<Uint8Array> | AsyncIterable<Uint8Array>,
): JsonPieces {
  const rest = JSON.stringify(fields).slice(1);
  return {
    async *[Symbol.asyncIterator]() {
      yield Buffer.from(`{"${name}":`);
      yield* value();
      yield Buffer.from(rest === "}" ? rest : `,${rest}`);
    },
  };
}

const RETRY_PAUSES_MS = [500, 1_000, 2_000, 4_000, 8_000];

/** The request has an id, so the service stores the rows only once. */
export async function storeRows<Reply>(
  path: string,
  rows: Uint8Array,
  fields: object,
): Promise<Reply> {
  const request_id = randomUUID();
  for (let tries = 0; ; tries++) {
    try {
      return await postRows<Reply>(path, rows, { ...fields, request_id });
    } catch (error) {
      if (!(error instanceof WorkerApiError) || error.code !== "NETWORK") throw error;
      const wait = RETRY_PAUSES_MS[tries];
      if (wait === undefined) {
        const message =
          "Halvery got no answer, and may have stored these rows all the same. Import the file again later: nothing is added twice.";
        throw Object.assign(new Error(message), { code: NO_REPLY });
      }
      await pause(wait);
    }
  }
}
