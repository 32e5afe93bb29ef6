/** All that the receptionist needs: an account to speak with, what she knows, and a number. */
import { PageHeader } from "../../ui/page.tsx";
import { usePoll } from "../../ui/use-poll.ts";
import { AgentAccountCard } from "./account.tsx";
import { FrontdeskBriefEditor } from "./brief.tsx";
import { tellFrontdeskChanged } from "./changed.ts";
import { FrontdeskNumberCard } from "./number.tsx";
import { Playbooks } from "./playbooks.tsx";
import { SpendingCard } from "./spending.tsx";

const POLL_MS = 15_000;

export function FrontdeskSettings() {
  // Credit that was added at ElevenLabs and a network that is back change the cards without a press here.
  usePoll(tellFrontdeskChanged, POLL_MS);
  return (
    <>
      <PageHeader
        title="Frontdesk"
        sub="Ilvy answers your phone when you can’t: books, takes messages, and tells you what happened."
      />
      <AgentAccountCard />
      <FrontdeskNumberCard />
      <SpendingCard />
      <Playbooks />
      <FrontdeskBriefEditor />
    </>
  );
}
