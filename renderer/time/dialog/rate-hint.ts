import { timeEntries } from "../../api/time-entries.ts";
import { hourlyRateText } from "../../ui/durations.ts";
import type { LinkedEntity } from "../../ui/entity-link-picker.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { targetOf } from "../links.ts";

/** Names the rate that a blank field stands for, because the last work may have had one of its own, such as at night. */
export function useRateHint(links: readonly LinkedEntity[]): string {
  const given = Object.entries(targetOf(links)).filter(([, id]) => id);
  const usual = useLoad(() => timeEntries.rate(Object.fromEntries(given)), [given.join()]);
  const reply = usual.state === "loaded" ? usual.value : undefined;
  const rate = reply && hourlyRateText(reply);
  if (rate && !reply.is_last) return `Blank uses your default rate: ${rate}`;
  return `Blank uses the last rate for this customer${rate ? `: ${rate}` : ""}`;
}
