/** The notes of a record, the newest first, under the box for a new one. */
import type { Ref } from "react";
import { PanelEmpty } from "../page/panel.tsx";
import { NoteCard, NoteComposer } from "../timeline/notes.tsx";
import { noteDateLabel } from "./dates.ts";
import type { Notes } from "./use-notes.ts";

interface NotesPanelProps {
  notes: Notes;
  composerRef?: Ref<HTMLTextAreaElement>;
}

export function NotesPanel({ notes, composerRef }: NotesPanelProps) {
  const { list, text, setText, saving, add, edit, remove } = notes;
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
      {list.map(({ id, body, created_at }) => (
        <NoteCard
          key={id}
          id={id}
          body={body}
          when={noteDateLabel(created_at)}
          onSave={(next) => edit(id, next)}
          onDelete={() => remove(id)}
        />
      ))}
    </div>
  );
}
