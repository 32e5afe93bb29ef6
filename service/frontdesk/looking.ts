/** What is done every so often: the agent is kept up to date, and her calls are asked for. */
import { type JobHandler, schedule } from "../ground/jobs/jobs.ts";
import { isGone } from "../ground/providers/elevenlabs.ts";
import { Refusal } from "../ground/refusal.ts";
import { update } from "../ground/store/account.ts";
import { numbersOf } from "../phone/numbers.ts";
import { keyOf, storedAgent } from "./agent/account.ts";
import { keepAgent } from "./agent/keeping.ts";
import { askForConversations } from "./calls/asking.ts";

const OFTEN = 60_000;
const NOW_AND_THEN = 15 * 60_000;

export const looking: JobHandler = {
  async run({ service, account }) {
    let problem = keyOf(service, account)
      ? null
      : "The saved key can't be read any more. Connect your ElevenLabs account again.";
    try {
      await keepAgent(service, account);
      await askForConversations(service, account);
    } catch (error) {
      console.debug("[frontdesk] ElevenLabs:", (error as Error).message);
      if (!(error instanceof Refusal)) throw error;
      // Whatever else is the matter passes by itself.
      const isLasting = error.code === "ELEVENLABS_REFUSED" && !isGone(error);
      if (isLasting) problem = error.message;
    }
    return (tx) => {
      const agent = storedAgent(tx);
      if (!agent) return;
      if (agent.problem !== problem) update(tx, "agent_accounts", agent.id, { problem });
      const isAtWork = numbersOf(tx).some((number) => number.ilvy_answers_inbound);
      const dueAt = isAtWork && !problem ? OFTEN : NOW_AND_THEN;
      schedule(tx, { kind: "frontdesk.ask", key: "account", dueAt });
    };
  },
};
