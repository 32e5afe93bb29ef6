/** One company or contact, found by typing. The service looks for the best matches; no list is loaded. */
import { Plus } from "lucide-react";
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import { foldText } from "../../domain/text.ts";
import { Avatar } from "../ui/avatar.tsx";
import { classes } from "../ui/classes.ts";
import { focusNextField } from "../ui/focus.ts";
import { HeldNote, useHeldForm } from "../ui/held-form.tsx";
import { FIELD_CLASS, TextInput } from "../ui/input.tsx";
import { MENU_ROW_CLASS, Suggestions } from "../ui/menu.tsx";
import { nameInitials } from "../ui/names.ts";
import { useDebounced } from "../ui/use-debounced.ts";
import { useLoad } from "../ui/use-load.ts";
import { CompanyAvatar } from "./company-avatar.tsx";

export interface PickedRecord {
  /** Empty for one that is made once the form is saved. */
  id: string;
  name: string;
  /** What tells it from others of the same name. */
  detail?: string | null;
}

interface RecordPickerProps<Found extends PickedRecord> {
  value: PickedRecord | null;
  onChange: (record: Found | null) => void;
  find: (text: string) => Promise<Found[]>;
  /** Takes the name of one that isn't there yet. */
  onAdd?: (name: string) => void;
  /** For a button beside it that can do something with a name that isn't found. */
  onType?: (text: string) => void;
  /** Companies are squares, people circles. */
  square?: boolean;
  placeholder: string;
  id?: string;
  "aria-label"?: string;
}

export function RecordPicker<Found extends PickedRecord>(props: RecordPickerProps<Found>) {
  const { value, onChange, find, onAdd, onType, square, placeholder, ...field } = props;
  const [text, setText] = useState("");
  const [open, setOpen] = useState(false);
  const name = text.trim();
  const sought = useDebounced(name);
  const found = useLoad(
    async () => ({ by: sought, records: sought ? await find(sought) : [] }),
    [sought],
    { keep: true },
  );
  const records = found.state === "loaded" ? found.value.records : [];
  const isWaiting = found.state !== "loaded" || found.value.by !== name;
  const same = records.filter((record) => foldText(record.name) === foldText(name));
  const isNew = onAdd !== undefined && name !== "" && !isWaiting && same.length === 0;
  /** The field gives way to what was chosen, and the focus goes on; it comes back with the focus. */
  const wasUsed = useRef(false);
  const unchosen = value ? "" : name;
  const { input, isHeld } = useHeldForm(unchosen, () => setOpen(true));

  function choose(record: Found | null) {
    wasUsed.current = true;
    onChange(record);
    setText("");
  }
  function add() {
    wasUsed.current = true;
    onAdd?.(name);
    setText("");
  }
  /**
   * Enter means the best match, or a new one; going on to the next field means what can only be one. Both may come before
   * the matches do. The form around must not be sent without what is being looked for.
   */
  const [ended, setEnded] = useState<"entered" | "left" | null>(null);
  useEffect(() => {
    if (!ended || isWaiting || !name) return;
    setEnded(null);
    const meant = ended === "entered" ? records[0] : same.length === 1 && same[0];
    if (meant) choose(meant);
    else if (isNew && records.length === 0) add();
    // The focus has gone on by itself.
    if (ended === "left") wasUsed.current = false;
  }, [ended, isWaiting]);
  function onKeyDown(event: KeyboardEvent) {
    if (event.key !== "Enter" || !name) return;
    if (!isWaiting && records.length === 0 && !isNew) return;
    event.preventDefault();
    setEnded("entered");
  }

  if (value) {
    return (
      <div
        ref={wasUsed.current ? focusNextField : undefined}
        className={classes(FIELD_CLASS, "flex h-8.5 items-center gap-2 max-md:h-11.5")}
      >
        <PickAvatar name={value.name} square={square} />
        <span className="min-w-0 flex-1 truncate">
          {value.name}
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
      onLeave={() => setEnded((now) => now ?? "left")}
      label="Matches"
      field={
        <TextInput
          {...field}
          ref={input}
          value={text}
          placeholder={placeholder}
          autoComplete="off"
          autoFocus={wasUsed.current}
          onKeyDown={onKeyDown}
          onFocus={() => {
            setOpen(true);
            setEnded(null);
          }}
          onChange={({ target }) => {
            setText(target.value);
            setEnded(null);
            onType?.(target.value);
            setOpen(true);
          }}
        />
      }
    >
      {isHeld && <HeldNote found={records.length > 0 || isNew} />}
      {!isHeld && !isNew && records.length === 0 && (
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

/** In the colour that it has everywhere else. */
const PickAvatar = ({ name, square }: { name: string; square: boolean | undefined }) =>
  square ? (
    <CompanyAvatar name={name} size={18} />
  ) : (
    <Avatar size={18} initials={nameInitials(name)} seed={name} />
  );
