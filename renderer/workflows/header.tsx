import type { ReactNode } from "react";
import { PageHeader } from "../ui/page.tsx";

export const WorkflowsHeader = ({ actions }: { actions?: ReactNode }) => (
  <PageHeader
    title="Workflows"
    sub="When something happens in the CRM, do something about it. A workflow reacts to one event and runs its steps — with waits between them that can stop early if the person replies, books, or opts out."
    actions={actions}
  />
);
