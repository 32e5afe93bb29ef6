/** The notes of a record, newest first, below the field for a new one. */
import type { Ref } from "react";
import type { Note } from "../../../domain/api/tasks.ts";
import { useGrowingList } from "../../ui/use-growing-list.tsx";
import { PanelEmpty } from "../page/panel.tsx";
import { NoteCard, NoteComposer } from "../timeline/notes.tsx";
import { noteDateLabel } from "./dates.ts";
import type { Notes } from "./use-notes.ts";

interface NotesPanelProps {
  notes: Notes;
  composerRef?: Ref<HTMLTextAreaElement>;
  /** Formats a note's date. */
  when?: (note: Note) => string;
}

const dayOf = ({ created_at }: Note) => noteDateLabel(created_at);

export function NotesPanel({ notes, composerRef, when = dayOf }: NotesPanelProps) {
  const { list, text, setText, saving, add, edit, remove } = notes;
  const { drawn, end } = useGrowingList(list);
  return (
    <div className="flex flex-col gap-3">
      <NoteComposer
        ref={composerRef}
        value={text}
        onChange={setText}
        onSave={add}
        saving={saving}
      />
      {list.length === 0 && (
        <PanelEmpty>No notes yet. What was agreed on the last call goes here.</PanelEmpty>
      )}
      {drawn.map((note) => (
        <NoteCard
          key={note.id}
          id={note.id}
          body={note.body}
          when={when(note)}
          onSave={(next, before) => edit(note.id, next, before)}
          onDelete={() => remove(note.id)}
        />
      ))}
      {end}
    </div>
  );
}
