/**
 * The editor of one letter, for a campaign, a step of its series or a variant:
 *
 *   <EmailBuilder letter={letter} onChange={setLetter} editable sender={sender} />
 *
 * It takes the whole width of the sheet, and its panes the height that a header of 74 px leaves of the scroller around
 * it, which has to be a `@container-size`.
 */
import { onDemand } from "../../ui/on-demand.ts";
import type { EmailBuilderProps } from "./builder.tsx";

export const EmailBuilder = onDemand<EmailBuilderProps>(
  async () => (await import("./builder.tsx")).EmailBuilder,
);
export { MergeTagToggle } from "./merge-tags.tsx";
