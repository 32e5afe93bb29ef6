/** Regularly updates the agent at ElevenLabs, tests whether it takes calls, and fetches its conversations. */
import type { JobHandler } from "../core/jobs/jobs.ts";
import { isGone } from "../core/providers/elevenlabs.ts";
import { Refusal, refuse } from "../core/refusal.ts";
import { scheduleNext } from "../phone/answering/scheduling.ts";
import { numbersOf } from "../phone/numbers.ts";
import { keyOf, storeAgentProblem, storedAgent } from "./agent/account.ts";
import { assertCanTalk, updateAgent } from "./agent/setup.ts";
import { fetchConversations } from "./calls/fetch-conversations.ts";

const INTERVAL_MS = 60_000;
const SLOW_INTERVAL_MS = 15 * 60_000;

/** `tried_at` is the time of the last test. `updateAgentSoon` leaves it out, so that the next test comes at once. */
export const syncAgentJob: JobHandler<{ tried_at?: string }> = {
  async run({ service, account, payload: { tried_at } }) {
    const agent = storedAgent(account);
    if (!agent) return;
    const isAtWork = numbersOf(account).some((number) => number.ilvy_answers_inbound);
    const now = account.now().toISOString();
    const wait = Math.abs(Date.parse(now) - Date.parse(tried_at ?? "1970"));
    const isTried = agent.problem !== null || (isAtWork && wait >= SLOW_INTERVAL_MS);
    let isSoon = isAtWork;
    try {
      if (!keyOf(service, account)) throw refuse("ELEVENLABS_REFUSED", KEY_LOST);
      await updateAgent(service, account);
      await fetchConversations(service, account);
      if (isTried) await assertCanTalk(service, account);
    } catch (error) {
      console.debug("[frontdesk] ElevenLabs:", (error as Error).message);
      if (!(error instanceof Refusal)) throw error;
      storeAgentProblem(account, error);
      // Only the user can replace a refused key, but credit may be added at any moment.
      if (error.code === "INSUFFICIENT_CREDIT") isSoon = true;
      else if (error.code === "ELEVENLABS_REFUSED" && !isGone(error)) isSoon = false;
    }
    return (tx) => {
      if (!storedAgent(tx)) return;
      const dueAt = isSoon ? INTERVAL_MS : SLOW_INTERVAL_MS;
      scheduleNext(tx, "frontdesk.ask", dueAt, { tried_at: isTried ? now : tried_at });
    };
  },
};

const KEY_LOST = "The saved key can't be read any more. Connect your ElevenLabs account again.";
