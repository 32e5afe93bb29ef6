/** The settings of Ilvy, the AI receptionist. */
import { PageHeader } from "../../ui/page.tsx";
import { usePoll } from "../../ui/use-poll.ts";
import { AgentAccountCard } from "./account.tsx";
import { FrontdeskBriefEditor } from "./brief.tsx";
import { FrontdeskNumberCard } from "./number.tsx";
import { Playbooks } from "./playbooks.tsx";
import { reloadFrontdeskCards } from "./reload-cards.ts";
import { SpendingCard } from "./spending.tsx";

const POLL_MS = 15_000;

export function FrontdeskSettings() {
  // Problems can also end elsewhere, for example when the user adds credit at ElevenLabs.
  usePoll(reloadFrontdeskCards, POLL_MS);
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
