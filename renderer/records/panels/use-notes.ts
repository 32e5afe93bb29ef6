import { useRef, useState } from "react";
import { toast } from "sonner";
import type { Note } from "../../../domain/api/tasks.ts";
import { apiClient } from "../../api/client.ts";
import { readDraft, writeDraft } from "../../stores/drafts.ts";
import { confirm } from "../../ui/confirm.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { createQueue } from "../../ui/queue.ts";
import { changedMeanwhile } from "../form/changed-meanwhile.ts";

/** The record that new notes belong to. */
export type NoteLink = { contact_id: string } | { company_id: string } | { deal_id: string };

type Change = (change: (notes: Note[]) => Note[]) => void;

export type Notes = ReturnType<typeof useNotes>;

/** `change` updates the list after each successful save. */
export function useNotes(list: readonly Note[], link: NoteLink, change: Change) {
  const { text, setText, takeOut, putBack } = useNoteDraft(`note ${Object.values(link)}`);
  const [unsaved, setUnsaved] = useState(0);
  const [inTurn] = useState(createQueue);

  return {
    list,
    text,
    setText,
    saving: unsaved > 0,
    async add() {
      const body = text.trim();
      if (!body) return;
      setUnsaved((count) => count + 1);
      // So that the user can write the next note meanwhile.
      takeOut();
      try {
        const note = await inTurn(() => apiClient.notes.create({ body, ...link }));
        change((notes) => [note, ...notes]);
      } catch (failure) {
        putBack(body);
        toast.error(cleanErrorMessage(failure, "Could not save the note"));
      } finally {
        setUnsaved((count) => count - 1);
      }
    },
    /** Throws if somebody else has changed the note. The editor shows that. */
    async edit(id: string, body: string, before: string) {
      try {
        const note = await apiClient.notes.update(id, body, before);
        change((notes) => notes.map((other) => (other.id === id ? note : other)));
      } catch (failure) {
        if (!changedMeanwhile(failure)) {
          toast.error(cleanErrorMessage(failure, "Could not save the note"));
        }
        throw failure;
      }
    },
    async remove(id: string) {
      const question = {
        title: "Delete this note?",
        body: "This can't be undone.",
        confirmLabel: "Delete",
        danger: true,
      };
      if (!(await confirm(question))) return;
      try {
        await apiClient.notes.delete(id);
        change((notes) => notes.filter((other) => other.id !== id));
      } catch (failure) {
        toast.error(cleanErrorMessage(failure, "Could not delete the note"));
      }
    },
  };
}

/** Keeps unsaved text for when the user comes back to the record, also after a crash. */
function useNoteDraft(name: string) {
  const stored = () => readDraft<string>(name) ?? "";
  const [typed, setTyped] = useState<{ name: string; text: string } | null>(null);
  /** The notes that have come back since the last one was taken out. They begin the text. */
  const returned = useRef("");
  function setText(text: string) {
    writeDraft(name, text || null);
    setTyped({ name, text });
  }
  return {
    text: typed?.name === name ? typed.text : stored(),
    setText,
    takeOut() {
      returned.current = "";
      setText("");
    },
    /** Puts the text above what the user has typed since, but below earlier notes that have come back. */
    putBack(text: string) {
      const present = stored();
      const above = present.startsWith(returned.current) ? returned.current : "";
      returned.current = joinNotes(above, text);
      setText(joinNotes(returned.current, present.slice(above.length).trimStart()));
    },
  };
}

const joinNotes = (...notes: string[]): string => notes.filter(Boolean).join("\n\n");
