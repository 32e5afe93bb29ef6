/** The field for a new note, and the card of a note. */
import { type KeyboardEvent, type Ref, useRef, useState } from "react";
import { readDraft, useDraft, writeDraft } from "../../stores/drafts.ts";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { classes } from "../../ui/classes.ts";
import { FIELD_CLASS } from "../../ui/input.tsx";
import { shortcut } from "../../ui/shortcut.ts";
import { useUnsavedChanges } from "../../ui/unsaved.ts";
import { changedMeanwhile, changedNote } from "../form/changed-meanwhile.ts";

interface NoteComposerProps {
  value: string;
  onChange: (text: string) => void;
  onSave: () => void;
  saving: boolean;
  ref?: Ref<HTMLTextAreaElement>;
}

export function NoteComposer(props: NoteComposerProps) {
  const { value, onChange, onSave, saving, ref } = props;
  return (
    <div className={classes(FIELD_CLASS, "flex flex-col px-3 py-2")}>
      <textarea
        ref={ref}
        aria-label="Note"
        rows={2}
        value={value}
        placeholder="Add a note…"
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={onCommandEnter(onSave)}
        className="resize-none bg-transparent text-[13.5px] leading-5 outline-none max-md:text-[15px]"
      />
      <div className="mt-1 flex items-center justify-between">
        <SecondaryButton size="sm" disabled={saving || !value.trim()} onClick={onSave}>
          {saving ? "Saving…" : "Save note"}
        </SecondaryButton>
        <span className="text-second text-small max-md:hidden">{shortcut("↵")} to save</span>
      </div>
    </div>
  );
}

const onCommandEnter = (run: () => void) => (event: KeyboardEvent) => {
  if (event.key !== "Enter" || !(event.ctrlKey || event.metaKey)) return;
  event.preventDefault();
  run();
};

interface NoteCardProps {
  id: string;
  body: string;
  when: string;
  onSave: (body: string, before: string) => Promise<void>;
  onDelete: () => void;
}

const draftOf = (id: string) => `edited note ${id}`;

/** Opens the note's editor when its card is next rendered. */
export const openEditorNext = ({ id, body }: Pick<NoteCardProps, "id" | "body">) =>
  writeDraft(draftOf(id), { from: body, value: body });

export function NoteCard({ id, body, when, onSave, onDelete }: NoteCardProps) {
  const draft = draftOf(id);
  // Opens the editor if there is unsaved text.
  const [editing, setEditing] = useState(() => readDraft(draft) !== null);
  const wasEdited = useRef(false);
  if (editing) {
    wasEdited.current = true;
    return <NoteEditor {...{ draft, body, onSave }} onClose={() => setEditing(false)} />;
  }
  return (
    <article className="group rounded-md border border-line px-3 py-2.5">
      <p className="whitespace-pre-line text-[13.5px] leading-5 [overflow-wrap:anywhere]">{body}</p>
      <footer className="mt-1 flex items-center gap-3 text-muted text-small">
        <span className="flex-1">{when}</span>
        <span className="flex gap-3 opacity-0 focus-within:opacity-100 group-hover:opacity-100 max-md:opacity-100">
          <TextButton autoFocus={wasEdited.current} onClick={() => setEditing(true)}>
            Edit
          </TextButton>
          <TextButton danger onClick={onDelete}>
            Delete
          </TextButton>
        </span>
      </footer>
    </article>
  );
}

interface NoteEditorProps {
  /** The name under which unsaved text is kept. */
  draft: string;
  body: string;
  /** Throws if saving fails. The text stays then. */
  onSave: (body: string, before: string) => Promise<void>;
  onClose: () => void;
}

function NoteEditor({ draft, body, onSave, ...props }: NoteEditorProps) {
  const { value: text, from, set: setText, forget } = useDraft(draft, body);
  const [saving, setSaving] = useState(false);
  /** The text that somebody else has saved meanwhile. */
  const [theirs, setTheirs] = useState<string | null>(null);
  const onClose = () => {
    forget();
    props.onClose();
  };
  useUnsavedChanges(text.trim() !== from, onClose);

  async function save() {
    const next = text.trim();
    if (saving) return;
    if (!next || next === from) return onClose();
    setSaving(true);
    try {
      await onSave(next, theirs ?? from);
      onClose();
    } catch (failure) {
      setSaving(false);
      const present = changedMeanwhile<{ body: string }>(failure);
      if (!present) return;
      setTheirs(present.body);
    }
  }

  return (
    <div className={classes(FIELD_CLASS, "px-3 py-2.5")}>
      <textarea
        // biome-ignore lint/a11y/noAutofocus: it takes the place of the note that was pressed
        autoFocus
        aria-label="Note"
        onFocus={({ target }) => target.setSelectionRange(text.length, text.length)}
        data-own-escape
        rows={Math.max(2, text.split("\n").length)}
        value={text}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={(event) => {
          if (event.key === "Escape") onClose();
          else onCommandEnter(save)(event);
        }}
        className="w-full resize-none bg-transparent text-[13.5px] leading-5 outline-none"
      />
      {theirs !== null && (
        <p role="alert" className="whitespace-pre-line text-danger text-small">
          {changedNote(theirs)}
        </p>
      )}
      <div className="mt-1 flex items-center gap-2">
        <PrimaryButton type="button" size="sm" loading={saving} onClick={save}>
          Save
        </PrimaryButton>
        <SecondaryButton size="sm" onClick={onClose}>
          Cancel
        </SecondaryButton>
        <span className="ml-auto text-second text-small max-md:hidden">
          {shortcut("↵")} save · Esc cancel
        </span>
      </div>
    </div>
  );
}

interface TextButtonProps {
  children: string;
  danger?: boolean;
  autoFocus?: boolean;
  onClick: () => void;
}

/** A text button at the bottom of an entry. */
export const TextButton = ({ children, danger, ...button }: TextButtonProps) => (
  <button
    type="button"
    {...button}
    className={classes("font-medium hover:underline", danger ? "text-danger" : "text-second")}
  >
    {children}
  </button>
);
