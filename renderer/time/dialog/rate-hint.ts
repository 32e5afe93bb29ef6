import type { TimeEntry } from "../../../domain/api/time.ts";
import { timeEntries } from "../../api/time-entries.ts";
import { hourlyRateText } from "../../ui/durations.ts";
import type { LinkedEntity } from "../../ui/entity-link-picker.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { targetOf } from "../links.ts";

/**
 * Says what a blank rate means. For a new entry, this names the rate that it gets, because the last work may have had one
 * of its own, such as at night.
 */
export function useRateHint(links: readonly LinkedEntity[], stored?: TimeEntry): string {
  const given = Object.entries(targetOf(links)).filter(([, id]) => id);
  const usual = useLoad(
    async () => (stored ? null : timeEntries.rate(Object.fromEntries(given))),
    [given.join()],
  );
  if (stored) return "Blank for none";
  const reply = usual.state === "loaded" ? usual.value : null;
  const rate = reply && hourlyRateText(reply);
  if (rate && !reply.is_last) return `Blank uses your default rate: ${rate}`;
  return `Blank uses the last rate for this customer${rate ? `: ${rate}` : ""}`;
}
