import { randomUUID } from "node:crypto";
import { z } from "zod";
import { check } from "../../core/http/read.ts";
import { refuse } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import { storeCall } from "./calls.ts";

const testCall = z.object({
  from: z.string(),
  to: z.string(),
  status: z.enum(["completed", "missed", "rejected"]).default("missed"),
  duration_seconds: z.number().default(0),
});

/** Stores a call that has just ended, for `http/test-inbound.ts`. */
export function receiveTestCall(service: Service, request: Record<string, unknown>): object {
  const { from, to, ...ended } = check(testCall, request, "INVALID_BODY");
  const owner = service.directory.get<{ id: string }>(
    "SELECT user_id AS id FROM phone_numbers WHERE phone_number = ?",
    to,
  );
  if (!owner) throw refuse("NOT_FOUND", `Nobody has the number ${to}.`);
  const id = service.account(owner.id).write((tx) =>
    storeCall(service, tx, {
      ...ended,
      call_sid: `CA${randomUUID().replaceAll("-", "")}`,
      direction: "inbound",
      from_number: from,
      to_number: to,
      started_at: tx.now,
      answered_by: ended.status === "completed" ? "user" : null,
    }),
  );
  return { id };
}
