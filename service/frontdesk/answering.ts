/** What the phone has to know of the receptionist: how calls are handed over to her, and which she took. */
import { elevenLabsUrl } from "../ground/providers/elevenlabs.ts";
import type { Service } from "../ground/service.ts";
import type { Account } from "../ground/store/account.ts";
import type { ReceptionistRules } from "../phone/answering/function.ts";
import { keyOf, storedAgent } from "./agent/account.ts";
import type { CallVariables } from "./agent/prompt.ts";
import { isAnswering, isOn } from "./agent/readiness.ts";
import { savedBrief, spokenName } from "./brief/brief.ts";
import { hasAskedForConversations } from "./calls/asking.ts";
import { callBySid, type StoredCall } from "./calls/rows.ts";
import { spentUntil } from "./calls/spending.ts";
import { answeringHours } from "./modes.ts";

/**
 * Nothing while she can't answer. Asked every minute, and at once after `updateAnsweringSoon(tx)` (`phone/answering/scheduling.ts`), it
 * goes to the function in the user's Twilio account, which answers the calls.
 */
export function receptionistRules(
  service: Service,
  account: Account,
): ReceptionistRules | undefined {
  const agent = storedAgent(account);
  const key = keyOf(service, account);
  const now = account.now();
  // Her key lies at Twilio only for as long as there are calls for her.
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
 * Her part in a call that nobody else took, asked before it counts as missed: undefined where she had none, "unknown" while
 * ElevenLabs can't be asked. Until it is settled, neither its length nor the caller is known for sure.
 */
export async function callWithHer(
  service: Service,
  account: Account,
  callSid: string,
): Promise<StoredCall | "unknown" | undefined> {
  const known = () => callBySid(account, callSid);
  if (!storedAgent(account)) return known();
  const isSure = known()?.settled_at || (await hasAskedForConversations(service, account));
  return known() ?? (isSure ? undefined : "unknown");
}
