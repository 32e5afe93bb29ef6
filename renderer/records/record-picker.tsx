/** One company or contact, found by typing. The service looks for the best matches; no list is loaded. */
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import { Avatar } from "../ui/avatar.tsx";
import { classes } from "../ui/classes.ts";
import { takeFocus } from "../ui/focus.ts";
import { FIELD_CLASS, TextInput } from "../ui/input.tsx";
import { MENU_ROW_CLASS, Suggestions } from "../ui/menu.tsx";
import { nameInitials } from "../ui/names.ts";
import { useLater } from "../ui/use-later.ts";
import { useLoad } from "../ui/use-load.ts";
import { CompanyAvatar } from "./company-avatar.tsx";

export interface PickedRecord {
  id: string;
  name: string;
  /** What tells it from others of the same name. */
  detail?: string | null;
}

interface RecordPickerProps<Found extends PickedRecord> {
  value: PickedRecord | null;
  onChange: (record: Found | null) => void;
  find: (text: string) => Promise<Found[]>;
  /** For who can do something with a name that isn't found. */
  onType?: (text: string) => void;
  /** Companies are squares, people circles. */
  square?: boolean;
  placeholder: string;
  id?: string;
  "aria-label"?: string;
}

export function RecordPicker<Found extends PickedRecord>(props: RecordPickerProps<Found>) {
  const { value, onChange, find, onType, square, placeholder, ...field } = props;
  const [text, setText] = useState("");
  const [open, setOpen] = useState(false);
  const sought = useLater(text.trim());
  const found = useLoad(async () => (sought ? find(sought) : []), [sought], { keep: true });
  const records = found.state === "there" ? found.value : [];
  const isWaiting = sought !== text.trim() || found.state !== "there" || found.refreshing;
  /** The field gives way to what was chosen, and comes back without it; the focus goes along. */
  const wasUsed = useRef(false);
  const unchosen = value || onType ? "" : text.trim();
  const { input, isHeld } = useHeldForm(unchosen, () => setOpen(true));

  function choose(record: Found | null) {
    wasUsed.current = true;
    onChange(record);
    setText("");
  }
  /** Enter means the best match. The form around must not be sent without what is being looked for. */
  function onKeyDown(event: KeyboardEvent) {
    if (event.key !== "Enter" || !text.trim() || onType) return;
    if (!isWaiting && records.length === 0) return;
    event.preventDefault();
    if (!isWaiting && records[0]) choose(records[0]);
  }

  if (value) {
    return (
      <div className={classes(FIELD_CLASS, "flex h-8.5 items-center gap-2 max-md:h-11.5")}>
        <PickAvatar name={value.name} square={square} />
        <span className="min-w-0 flex-1 truncate">{value.name}</span>
        <button
          type="button"
          aria-label={`Remove ${value.name}`}
          ref={wasUsed.current ? takeFocus : undefined}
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
      open={open && text.trim() !== "" && (records.length > 0 || (unchosen !== "" && !isWaiting))}
      onClose={() => setOpen(false)}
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
          onFocus={() => setOpen(true)}
          onChange={({ target }) => {
            setText(target.value);
            onType?.(target.value);
            setOpen(true);
          }}
        />
      }
    >
      {isHeld && (
        <p role="alert" className="px-2 py-1.5 text-danger">
          {records.length > 0 ? "Choose one of these" : "Nothing is called that. Choose another"},
          or clear the field.
        </p>
      )}
      {!isHeld && records.length === 0 && <p className="px-2 py-1.5 text-muted">No matches.</p>}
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
    </Suggestions>
  );
}

/** Holds the form around the field back while something is typed and not chosen: it would be lost without a word. */
function useHeldForm(unchosen: string, onHeld: () => void) {
  const input = useRef<HTMLInputElement>(null);
  const [isHeld, setHeld] = useState(false);
  useEffect(() => {
    const form = input.current?.form;
    if (!unchosen || !form) return;
    function hold(event: Event) {
      event.preventDefault();
      event.stopPropagation();
      setHeld(true);
      input.current?.focus();
      onHeld();
    }
    form.addEventListener("submit", hold);
    return () => {
      form.removeEventListener("submit", hold);
      setHeld(false);
    };
  }, [unchosen]);
  return { input, isHeld };
}

/** In the colour that it has everywhere else. */
const PickAvatar = ({ name, square }: { name: string; square: boolean | undefined }) =>
  square ? (
    <CompanyAvatar name={name} size={18} />
  ) : (
    <Avatar size={18} initials={nameInitials(name)} seed={name} />
  );
