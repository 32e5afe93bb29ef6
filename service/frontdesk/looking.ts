/** What is done every so often: the agent is kept up to date and tried out, and her calls are asked for. */
import type { JobHandler } from "../ground/jobs/jobs.ts";
import { isGone } from "../ground/providers/elevenlabs.ts";
import { Refusal, refuse } from "../ground/refusal.ts";
import { scheduleNext } from "../phone/answering/scheduling.ts";
import { numbersOf } from "../phone/numbers.ts";
import { keyOf, noteAnswer, storedAgent } from "./agent/account.ts";
import { assertCanTalk, keepAgent } from "./agent/keeping.ts";
import { askForConversations } from "./calls/asking.ts";

const OFTEN = 60_000;
const NOW_AND_THEN = 15 * 60_000;

/** `tried_at` is when ElevenLabs was last asked whether it takes calls. `tellAgent` leaves it out, so that it is asked at once. */
export const looking: JobHandler<{ tried_at?: string }> = {
  async run({ service, account, payload: { tried_at } }) {
    const agent = storedAgent(account);
    if (!agent) return;
    const isAtWork = numbersOf(account).some((number) => number.ilvy_answers_inbound);
    const now = account.now().toISOString();
    const wait = Math.abs(Date.parse(now) - Date.parse(tried_at ?? "1970"));
    const isTried = agent.problem !== null || (isAtWork && wait >= NOW_AND_THEN);
    let isSoon = isAtWork;
    try {
      if (!keyOf(service, account)) throw refuse("ELEVENLABS_REFUSED", KEY_LOST);
      await keepAgent(service, account);
      await askForConversations(service, account);
      if (isTried) await assertCanTalk(service, account);
    } catch (error) {
      console.debug("[frontdesk] ElevenLabs:", (error as Error).message);
      if (!(error instanceof Refusal)) throw error;
      noteAnswer(account, error);
      // A key that is refused stays so until the user is here, and credit may be added at any moment.
      if (error.code === "INSUFFICIENT_CREDIT") isSoon = true;
      else if (error.code === "ELEVENLABS_REFUSED" && !isGone(error)) isSoon = false;
    }
    return (tx) => {
      if (!storedAgent(tx)) return;
      const dueAt = isSoon ? OFTEN : NOW_AND_THEN;
      scheduleNext(tx, "frontdesk.ask", dueAt, { tried_at: isTried ? now : tried_at });
    };
  },
};

const KEY_LOST = "The saved key can't be read any more. Connect your ElevenLabs account again.";
