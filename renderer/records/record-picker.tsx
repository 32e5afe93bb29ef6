/** Chooses a company or contact by typing. The service finds the best matches. */
import { Plus } from "lucide-react";
import { type KeyboardEvent, type RefObject, useEffect, useRef, useState } from "react";
import { foldText } from "../../domain/text.ts";
import { Avatar } from "../ui/avatar.tsx";
import { classes } from "../ui/classes.ts";
import { createEarlyText } from "../ui/early-text.ts";
import { focusNextField } from "../ui/focus.ts";
import { HeldNote, SearchFailure, useHeldForm } from "../ui/held-form.tsx";
import { FIELD_CLASS, TextInput } from "../ui/input.tsx";
import { MENU_ROW_CLASS } from "../ui/menu.tsx";
import { nameInitials } from "../ui/names.ts";
import { Suggestions } from "../ui/suggestions.tsx";
import { useSearch } from "../ui/use-search.ts";
import { CompanyAvatar } from "./company-avatar.tsx";

export interface PickedRecord {
  /** Empty for a new record, which is created when the form is saved. */
  id: string;
  /** Empty while it is loading. */
  name: string;
  /** Distinguishes it from others with the same name. */
  detail?: string | null;
}

interface RecordPickerProps<Found extends PickedRecord> {
  value: PickedRecord | null;
  onChange: (record: Found | null) => void;
  find: (text: string) => Promise<Found[]>;
  /** Called with the name if the user wants to add a new record. */
  onAdd?: (name: string) => void;
  /** The field that gets the focus after a choice, if that isn't the next one. */
  nextField?: RefObject<HTMLElement | null>;
  /** For a button beside the field that uses the typed name. */
  onType?: (text: string) => void;
  /** For companies. People have round avatars. */
  square?: boolean;
  placeholder: string;
  id?: string;
  "aria-label"?: string;
}

export function RecordPicker<Found extends PickedRecord>(props: RecordPickerProps<Found>) {
  const { value, onChange, find, onAdd, nextField, onType, square, placeholder, ...field } = props;
  const [text, setText] = useState("");
  const [open, setOpen] = useState(false);
  const name = text.trim();
  const search = useSearch(name, async (text) => (text ? find(text) : []));
  const { results: records, isWaiting, error } = search;
  const sameName = records.filter((record) => foldText(record.name) === foldText(name));
  const isNew = onAdd !== undefined && name !== "" && !isWaiting && !error && !sameName.length;
  /**
   * After a choice, the field is replaced by the record, and the focus moves to the next field. If the user removes the
   * record, the focus returns to the field.
   */
  const hasChosen = useRef(false);
  const unchosen = value ? "" : name;
  const { input, isHeld } = useHeldForm(unchosen, () => setOpen(true));

  /** What the user types between Enter and the choice. It belongs to the next field. */
  const [early] = useState(createEarlyText);
  // Always the same function, because React would call a new one after each change.
  const [focusNext] = useState(() => (filled: HTMLElement | null) => {
    if (!filled) return;
    if (nextField) nextField.current?.focus();
    else focusNextField(filled);
    setTimeout(early.type);
  });

  function choose(record: Found | null) {
    hasChosen.current = true;
    onChange(record);
    setText("");
  }
  function add() {
    hasChosen.current = true;
    onAdd?.(name);
    setText("");
  }
  /**
   * Enter chooses the best match, or adds a new record, and doesn't submit the form. Leaving the field chooses a match
   * only if its name is the typed one. Both may happen before the matches are loaded, so they are remembered here.
   */
  const [pendingChoice, setPendingChoice] = useState<"entered" | "left" | null>(null);
  useEffect(() => {
    if (!pendingChoice || isWaiting || !name) return;
    setPendingChoice(null);
    const match = pendingChoice === "entered" ? records[0] : sameName.length === 1 && sameName[0];
    const isThere = document.activeElement === input.current;
    if (match) choose(match);
    else if (isNew && records.length === 0) add();
    else if (isThere) setTimeout(early.type);
    // Don't move the focus if the user is typing elsewhere by now.
    if (!isThere) hasChosen.current = false;
  }, [pendingChoice, isWaiting]);
  function onKeyDown(event: KeyboardEvent) {
    if (pendingChoice === "entered" && early.add(event)) return event.preventDefault();
    if (event.key !== "Enter" || !name) return;
    if (error) search.retry();
    else if (!isWaiting && records.length === 0 && !isNew) return;
    event.preventDefault();
    setPendingChoice("entered");
  }

  if (value) {
    return (
      <div
        ref={hasChosen.current ? focusNext : undefined}
        className={classes(FIELD_CLASS, "flex h-8.5 items-center gap-2 max-md:h-11.5")}
      >
        {value.name && <PickAvatar name={value.name} square={square} />}
        <span className="min-w-0 flex-1 truncate">
          {value.name || <span className="text-muted">Loading…</span>}
          {!value.id && <span className="text-muted"> · new</span>}
        </span>
        <button
          type="button"
          aria-label={`Remove ${value.name}`}
          onClick={() => choose(null)}
          className="text-second text-small hover:text-ink"
        >
          Remove
        </button>
      </div>
    );
  }
  return (
    <Suggestions
      open={open && name !== "" && (records.length > 0 || (unchosen !== "" && !isWaiting))}
      onClose={() => setOpen(false)}
      onLeave={() => setPendingChoice((now) => now ?? "left")}
      label="Matches"
      field={
        <TextInput
          {...field}
          ref={input}
          value={text}
          placeholder={placeholder}
          autoComplete="off"
          autoFocus={hasChosen.current}
          onKeyDown={onKeyDown}
          onFocus={() => {
            early.forget();
            setOpen(true);
            setPendingChoice(null);
          }}
          onChange={({ target }) => {
            setText(target.value);
            setPendingChoice(null);
            onType?.(target.value);
            setOpen(true);
          }}
        />
      }
    >
      {error && <SearchFailure error={error} />}
      {isHeld && !error && <HeldNote found={records.length > 0 || isNew} />}
      {!isHeld && !error && !isNew && records.length === 0 && (
        <p className="px-2 py-1.5 text-muted">No matches.</p>
      )}
      {records.map((record) => (
        <button
          key={record.id}
          type="button"
          onClick={() => choose(record)}
          className={MENU_ROW_CLASS}
        >
          <PickAvatar name={record.name} square={square} />
          <span className="min-w-0 flex-1 truncate">{record.name}</span>
          {record.detail && (
            <span className="max-w-[50%] truncate text-muted text-small">{record.detail}</span>
          )}
        </button>
      ))}
      {isNew && (
        <button type="button" onClick={add} className={MENU_ROW_CLASS}>
          <Plus size={14} className="mx-0.5 shrink-0" />
          <span className="min-w-0 truncate">Add “{name}”</span>
        </button>
      )}
    </Suggestions>
  );
}

/** With the same colour as everywhere else. */
const PickAvatar = ({ name, square }: { name: string; square: boolean | undefined }) =>
  square ? (
    <CompanyAvatar name={name} size={18} />
  ) : (
    <Avatar size={18} initials={nameInitials(name)} seed={name} />
  );
