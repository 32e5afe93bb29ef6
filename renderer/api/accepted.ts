import type { IpcResult } from "../../bridge/result.ts";

/** What was answered; a refusal fails, with its words. */
export async function accepted<Payload extends object>(
  reply: Promise<IpcResult<Payload>>,
): Promise<Payload> {
  const answer = await reply;
  if (answer.ok) return answer;
  const { message, code, present } = answer;
  throw Object.assign(new Error(message), { code, present });
}
