/** All that the receptionist needs: an account to speak with, what she knows, and a number. */
import { PageHeader } from "../../ui/page.tsx";
import { AgentAccountCard } from "./account.tsx";
import { FrontdeskBriefEditor } from "./brief.tsx";
import { FrontdeskNumberCard } from "./number.tsx";
import { Playbooks } from "./playbooks.tsx";
import { SpendingCard } from "./spending.tsx";

export const FrontdeskSettings = () => (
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
