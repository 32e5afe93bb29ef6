/** What the phone needs from the receptionist: how to hand calls over to her, and which calls she has taken. */
import { elevenLabsUrl } from "../core/providers/elevenlabs.ts";
import type { Service } from "../core/service.ts";
import type { Account } from "../core/store/account.ts";
import type { ReceptionistRules } from "../phone/answering/function.ts";
import { keyOf, storedAgent } from "./agent/account.ts";
import type { CallVariables } from "./agent/prompt.ts";
import { isAnswering, isOn } from "./agent/readiness.ts";
import { savedBrief, spokenName } from "./brief/brief.ts";
import { tryFetchConversations } from "./calls/fetch-conversations.ts";
import { callBySid, type StoredCall } from "./calls/rows.ts";
import { spentUntil } from "./calls/spending.ts";
import { answeringHours } from "./modes.ts";

/**
 * Returns undefined while the receptionist can't answer. The function in the user's Twilio account gets these rules
 * every minute, and at once after `updateAnsweringSoon(tx)` (`phone/answering/scheduling.ts`).
 */
export function receptionistRules(
  service: Service,
  account: Account,
): ReceptionistRules | undefined {
  const agent = storedAgent(account);
  const key = keyOf(service, account);
  const now = account.now();
  // The key is stored at Twilio only while there may be calls for her.
  const isNeeded = isAnswering(account) || (agent?.calls_until ?? "") > now.toISOString();
  if (!agent || !key || !isNeeded || !isOn(account)) return undefined;
  return {
    ...answeringHours(account),
    offUntil: spentUntil(account, now) ?? undefined,
    url: elevenLabsUrl(service.env),
    key,
    agent: agent.agent_id,
    trustsNumbers: savedBrief(account)?.trust_caller_id,
    variables: {
      greeting: `Hello, this is Ilvy at ${spokenName(account)}. How can I help you?`,
      task: "You answer this call.",
      person: "You don't know who calls.",
    } satisfies CallVariables,
  };
}

/**
 * Returns undefined if the receptionist had no part in the call, and "unknown" if ElevenLabs can't be reached. Until
 * the call is finished, its length and the caller may change.
 */
export async function findReceptionistCall(
  service: Service,
  account: Account,
  callSid: string,
): Promise<StoredCall | "unknown" | undefined> {
  const find = () => callBySid(account, callSid);
  if (!storedAgent(account)) return find();
  const isSure = find()?.settled_at || (await tryFetchConversations(service, account));
  return find() ?? (isSure ? undefined : "unknown");
}
