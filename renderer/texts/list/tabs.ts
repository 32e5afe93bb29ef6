import type { SmsThread } from "../../../bridge/contract/texts.ts";
import { searchFor } from "../../ui/search.ts";

export type ThreadTab = "conversations" | "sent" | "all" | "mass" | "scheduled";

const TAB_FILTERS: Record<ThreadTab, (thread: SmsThread) => boolean> = {
  conversations: ({ has_inbound }) => has_inbound === 1,
  /** The other person has never written. */
  sent: ({ has_inbound, is_mass }) => has_inbound === 0 && is_mass === 0,
  all: ({ is_mass }) => is_mass === 0,
  /** Campaigns and bulk texts that nobody has answered. */
  mass: ({ is_mass }) => is_mass === 1,
  scheduled: ({ is_mass }) => is_mass === 0,
};

export const countIn = (threads: readonly SmsThread[], tab: ThreadTab): number =>
  threads.filter(TAB_FILTERS[tab]).length;

export function threadsIn(
  threads: readonly SmsThread[],
  tab: ThreadTab,
  search: string,
): SmsThread[] {
  const matchesText = searchFor(search);
  // Stored numbers have no spaces, brackets or hyphens.
  const number = search.replace(/[\s().-]/g, "");
  const matches = ({ first_name, last_name, phone, last_body }: SmsThread) =>
    matchesText([first_name, last_name, last_body]) || Boolean(number && phone?.includes(number));
  return threads.filter((thread) => TAB_FILTERS[tab](thread) && matches(thread));
}
