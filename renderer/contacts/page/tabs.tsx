/** The tabs of a contact's page. Other areas add theirs (`stores/record-parts.ts`). */
import { History } from "lucide-react";
import { useState } from "react";
import type { RecordTab } from "../../records/page/body.tsx";
import { useRelatedTabs } from "../../records/page/related-tabs.tsx";
import { callItem } from "../../records/timeline/call-item.tsx";
import type { EarlierHistory } from "../../records/timeline/history.ts";
import { newestFirst, noteItem, timelineItems } from "../../records/timeline/items.ts";
import { NoteComposer, openEditorNext, TextButton } from "../../records/timeline/notes.tsx";
import {
  TimelineFilter,
  type TimelineFilterId,
  TimelineList,
} from "../../records/timeline/timeline.tsx";
import { useCallsChanged } from "../../stores/phone.ts";
import type { ContactPageData } from "./load.ts";

interface ContactTabsOptions {
  data: ContactPageData | null;
  earlier: EarlierHistory | null;
  change: (change: (data: ContactPageData) => ContactPageData) => void;
  reload: () => void;
  /** Opens the tab where notes can be edited. */
  showNotes: () => void;
}

export function useContactTabs(options: ContactTabsOptions): RecordTab[] {
  const { data, earlier, change, reload, showNotes } = options;
  const [filter, setFilter] = useState<TimelineFilterId>("all");
  const { id = "", company_id, first_name } = data?.contact ?? {};
  const { tabs, notes, composer, addNote } = useRelatedTabs({
    related: data,
    change: (edit) => change((all) => ({ ...all, ...edit(all) })),
    reload,
    link: { contact_id: id },
    create: { initialContactId: id, initialCompanyId: company_id ?? undefined },
  });
  const noteItems = notes.list.map((note) => ({
    ...noteItem(note),
    actions: (
      <>
        <TextButton
          onClick={() => {
            openEditorNext(note);
            showNotes();
          }}
        >
          Edit
        </TextButton>
        <TextButton onClick={() => notes.remove(note.id)}>Delete</TextButton>
      </>
    ),
  }));
  useCallsChanged(reload);
  const activityItems = timelineItems(data?.activity ?? [], first_name);
  const callItems = (data?.calls ?? []).map((call) => callItem(call, first_name));
  const timeline: RecordTab = {
    id: "timeline",
    label: "Timeline",
    icon: History,
    order: 10,
    action: addNote,
    panel: (
      <div className="flex flex-col gap-3">
        <TimelineFilter filter={filter} onFilter={setFilter} />
        <NoteComposer
          ref={composer}
          value={notes.text}
          onChange={notes.setText}
          onSave={notes.add}
          saving={notes.saving}
        />
        <TimelineList
          items={newestFirst([...activityItems, ...callItems, ...noteItems])}
          filter={filter}
          earlier={earlier}
        />
      </div>
    ),
  };
  return [timeline, ...tabs];
}
