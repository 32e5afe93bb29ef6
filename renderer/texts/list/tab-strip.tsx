import { Clock, Megaphone } from "lucide-react";
import type { SmsThread } from "../../../bridge/contract/texts.ts";
import { ThreadTab as Tab, ThreadTabList } from "../../records/messages/threads/tabs.tsx";
import { countOf } from "../../ui/counts.ts";
import { SearchInput } from "../../ui/input.tsx";
import { countIn, type ThreadTab } from "./tabs.ts";

interface ThreadTabsProps {
  threads: readonly SmsThread[];
  scheduled: number;
  tab: ThreadTab;
  onTab: (tab: ThreadTab) => void;
  search: string;
  onSearch: (text: string) => void;
}

export function ThreadTabs({ threads, scheduled, tab, onTab, search, onSearch }: ThreadTabsProps) {
  const tabProps = (id: ThreadTab) => ({ isOpen: tab === id, onOpen: () => onTab(id) });
  const mass = countIn(threads, "mass");
  return (
    <>
      <SearchInput
        data-search-input
        placeholder="Search messages…"
        aria-label="Search messages"
        value={search}
        onChange={(event) => onSearch(event.target.value)}
      />
      <ThreadTabList label="Conversation filter" className="[--gap:0.125rem] max-lg:[--gap:0.5rem]">
        <Tab {...tabProps("conversations")} count={countIn(threads, "conversations")}>
          Conversations
        </Tab>
        <Tab {...tabProps("sent")} count={countIn(threads, "sent")}>
          No reply
        </Tab>
        <Tab {...tabProps("all")} count={countIn(threads, "all")}>
          All
        </Tab>
        <span className="ml-auto flex shrink-0 gap-0.5">
          <Tab
            {...tabProps("mass")}
            label="Campaign and Bulk texts"
            hint={`Campaign & Bulk texts nobody has answered (${mass}). They stay out of your list until the person replies.`}
          >
            <Megaphone size={14} />
          </Tab>
          <Tab
            {...tabProps("scheduled")}
            label="Scheduled messages"
            hint={
              scheduled === 0
                ? "Scheduled messages (none pending)"
                : `${countOf(scheduled, "scheduled message")} pending`
            }
            count={scheduled === 0 ? undefined : scheduled > 99 ? "99+" : scheduled}
          >
            <Clock size={14} />
          </Tab>
        </span>
      </ThreadTabList>
    </>
  );
}
