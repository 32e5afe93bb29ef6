/**
 * The editor of one email: that of a campaign, of a step of a series, or of a variant:
 *
 *   <EmailBuilder design={design} onChange={setDesign} editable sender={sender} />
 *
 * It takes the full width of the sheet. The element that scrolls it has to be a `@container-size`, and its header has
 * to be 74 px high.
 */
import { onDemand } from "../../ui/on-demand.ts";
import type { EmailBuilderProps } from "./builder.tsx";

export const EmailBuilder = onDemand<EmailBuilderProps>(
  async () => (await import("./builder.tsx")).EmailBuilder,
);
export { MergeTagToggle } from "./merge-tags.tsx";
