/** The tabs for notes, deals and tasks, which contacts and companies share. */
import { CircleCheck, Handshake, Plus, StickyNote } from "lucide-react";
import { useRef } from "react";
import type { Deal } from "../../../domain/api/deals.ts";
import type { Note, Task } from "../../../domain/api/tasks.ts";
import {
  type CreateKind,
  type CreateOptions,
  createRecord,
  useCreateSubject,
} from "../../stores/create.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { useReturn } from "../../ui/use-return.ts";
import { DealsPanel } from "../panels/deals-panel.tsx";
import { NotesPanel } from "../panels/notes-panel.tsx";
import { TasksPanel } from "../panels/tasks-panel.tsx";
import { type NoteLink, useNotes } from "../panels/use-notes.ts";
import { toggleTask } from "../toggle-task.ts";
import type { RecordTab } from "./body.tsx";

export interface RelatedRecords {
  notes: Note[];
  deals: Deal[];
  tasks: Task[];
}

interface RelatedTabsOptions {
  related: RelatedRecords | null;
  change: (change: (related: RelatedRecords) => RelatedRecords) => void;
  reload: () => void;
  /** The record that new notes belong to. */
  link: NoteLink;
  create: Omit<CreateOptions, "onSaved">;
}

export function useRelatedTabs(options: RelatedTabsOptions) {
  const { related, change, reload, link } = options;
  const create = { ...options.create, onSaved: reload };
  useCreateSubject(create);
  useReturn(reload);
  const composer = useRef<HTMLTextAreaElement>(null);
  const notes = useNotes(related?.notes ?? [], link, (edit) =>
    change((all) => ({ ...all, notes: edit(all.notes) })),
  );
  const addNote = (
    <SecondaryButton size="sm" icon={Plus} onClick={() => composer.current?.focus()}>
      Add note
    </SecondaryButton>
  );
  const newRecord = (kind: CreateKind, label: string) => (
    <SecondaryButton size="sm" icon={Plus} onClick={() => createRecord(kind, create)}>
      {label}
    </SecondaryButton>
  );
  const { deals = [], tasks = [] } = related ?? {};
  const tabs: RecordTab[] = [
    {
      id: "notes",
      label: "Notes",
      icon: StickyNote,
      order: 20,
      count: notes.list.length,
      action: addNote,
      panel: <NotesPanel notes={notes} composerRef={composer} />,
    },
    {
      id: "deals",
      label: "Deals",
      icon: Handshake,
      tile: "purple",
      order: 30,
      count: deals.length,
      action: newRecord("deal", "New deal"),
      panel: <DealsPanel deals={deals} />,
    },
    {
      id: "tasks",
      label: "Tasks",
      icon: CircleCheck,
      tile: "amber",
      order: 60,
      count: tasks.filter((task) => !task.is_done).length,
      action: newRecord("task", "New task"),
      panel: (
        <TasksPanel
          tasks={tasks}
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
  return { tabs, notes, composer, addNote };
}
