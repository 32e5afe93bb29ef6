/** The tabs of a contact's page that need no other area. */
import { CircleCheck, Handshake, History, Plus, StickyNote } from "lucide-react";
import { useRef, useState } from "react";
import type { RecordTab } from "../../records/page/body.tsx";
import { DealsPanel } from "../../records/panels/deals-panel.tsx";
import { NotesPanel } from "../../records/panels/notes-panel.tsx";
import { TasksPanel } from "../../records/panels/tasks-panel.tsx";
import { useNotes } from "../../records/panels/use-notes.ts";
import { newestFirst, type TimelineItem, timelineItems } from "../../records/timeline/items.ts";
import { NoteComposer, TextButton } from "../../records/timeline/notes.tsx";
import {
  TimelineFilter,
  type TimelineFilterId,
  TimelineList,
} from "../../records/timeline/timeline.tsx";
import { toggleTask } from "../../records/toggle-task.ts";
import { type CreateKind, canCreate, createRecord } from "../../stores/create.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { formatRelativeTime, parseTimestamp } from "../../ui/dates.ts";
import type { ContactPageData } from "./load.ts";

interface ContactTabsOptions {
  data: ContactPageData | null;
  change: (change: (data: ContactPageData) => ContactPageData) => void;
  reload: () => void;
  /** Leads to the tab in which notes are edited. */
  showNotes: () => void;
}

export function useContactTabs(options: ContactTabsOptions): RecordTab[] {
  const { data, change, reload, showNotes } = options;
  const composer = useRef<HTMLTextAreaElement>(null);
  const [filter, setFilter] = useState<TimelineFilterId>("all");
  const contact = data?.contact;
  const notes = useNotes(data?.notes ?? [], { contact_id: contact?.id ?? "" }, (edit) =>
    change((all) => ({ ...all, notes: edit(all.notes) })),
  );
  if (!data || !contact) return [];

  const addNote = (
    <SecondaryButton size="sm" icon={Plus} onClick={() => composer.current?.focus()}>
      Add note
    </SecondaryButton>
  );
  const create = (kind: CreateKind, label: string) =>
    canCreate(kind) && (
      <SecondaryButton
        size="sm"
        icon={Plus}
        onClick={() =>
          createRecord(kind, {
            initialContactId: contact.id,
            initialCompanyId: contact.company_id ?? undefined,
            onSaved: reload,
          })
        }
      >
        {label}
      </SecondaryButton>
    );
  const written = data.notes.map(
    ({ id, body, created_at }): TimelineItem => ({
      id: `n:${id}`,
      icon: StickyNote,
      lead: "Note",
      title: body,
      when: formatRelativeTime(created_at),
      kind: "note",
      at: parseTimestamp(created_at) ?? 0,
      actions: (
        <>
          <TextButton onClick={showNotes}>Edit</TextButton>
          <TextButton onClick={() => notes.remove(id)}>Delete</TextButton>
        </>
      ),
    }),
  );
  const logged = timelineItems(data.activity, { them: contact.first_name, skipNotes: true });

  return [
    {
      id: "timeline",
      label: "Timeline",
      icon: History,
      place: 10,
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
          <TimelineList items={newestFirst([...logged, ...written])} filter={filter} />
        </div>
      ),
    },
    {
      id: "notes",
      label: "Notes",
      icon: StickyNote,
      place: 20,
      count: data.notes.length,
      action: addNote,
      panel: <NotesPanel notes={notes} composerRef={composer} />,
    },
    {
      id: "deals",
      label: "Deals",
      icon: Handshake,
      tile: "purple",
      place: 30,
      count: data.deals.length,
      action: create("deal", "New deal"),
      panel: <DealsPanel deals={data.deals} />,
    },
    {
      id: "tasks",
      label: "Tasks",
      icon: CircleCheck,
      tile: "amber",
      place: 60,
      count: data.tasks.filter((task) => !task.is_done).length,
      action: create("task", "New task"),
      panel: (
        <TasksPanel
          tasks={data.tasks}
          onToggle={(task) =>
            toggleTask(
              task,
              (edit) => change((all) => ({ ...all, tasks: edit(all.tasks) })),
              reload,
            )
          }
        />
      ),
    },
  ];
}
