/** Chooses the people of a company. Those chosen are shown as chips. */
import { memo, useRef, useState } from "react";
import { findContacts, type PickedContact } from "../../records/picks.ts";
import { Avatar } from "../../ui/avatar.tsx";
import { classes } from "../../ui/classes.ts";
import { HeldNote, useHeldForm } from "../../ui/held-form.tsx";
import { TextInput } from "../../ui/input.tsx";
import { MENU_ROW_CLASS } from "../../ui/menu.tsx";
import { nameInitials } from "../../ui/names.ts";
import { ChipRemoveButton } from "../../ui/pill.tsx";
import { Suggestions } from "../../ui/suggestions.tsx";
import { useDebounced } from "../../ui/use-debounced.ts";
import { useLoad } from "../../ui/use-load.ts";

interface ContactMultiPickerProps {
  value: readonly PickedContact[];
  onChange: (people: PickedContact[]) => void;
  /** People of other companies are marked. */
  companyId?: string;
  id?: string;
}

export function ContactMultiPicker({ value, onChange, companyId, id }: ContactMultiPickerProps) {
  const [text, setText] = useState("");
  const [open, setOpen] = useState(false);
  const searchText = useDebounced(text.trim());
  const found = useLoad(async () => (searchText ? findContacts(searchText) : []), [searchText], {
    keep: true,
  });
  const contacts = found.state === "loaded" ? found.value : [];
  /** Whether somebody was chosen by the typed text. The text stays, in case the next person has the same name. */
  const [isTextUsed, setTextUsed] = useState(false);
  const { input, isHeld } = useHeldForm(isTextUsed ? "" : text.trim(), () => setOpen(true));
  const isChosen = (person: PickedContact) => value.some(({ id }) => id === person.id);
  function toggle(person: PickedContact) {
    setTextUsed(true);
    onChange(isChosen(person) ? value.filter(({ id }) => id !== person.id) : [...value, person]);
  }
  const latest = useRef(toggle);
  latest.current = toggle;
  const [remove] = useState(() => (person: PickedContact) => latest.current(person));

  return (
    <div className="flex flex-col gap-2">
      {value.length > 0 && (
        <div className="flex flex-wrap gap-1.5">
          {value.map((person) => (
            <PersonChip key={person.id} person={person} onRemove={remove} />
          ))}
        </div>
      )}
      <Suggestions
        open={open && text.trim() !== ""}
        onClose={() => setOpen(false)}
        label="Contacts"
        field={
          <TextInput
            id={id}
            ref={input}
            value={text}
            placeholder="Search contacts…"
            autoComplete="off"
            onFocus={({ target }) => {
              setOpen(true);
              // Select the text, so that the next name replaces it.
              target.select();
            }}
            onChange={({ target }) => {
              setText(target.value);
              setTextUsed(false);
              setOpen(true);
            }}
          />
        }
      >
        {isHeld && <HeldNote found={contacts.length > 0} />}
        {!isHeld && found.state === "loaded" && contacts.length === 0 && (
          <p className="px-2 py-1.5 text-muted">No matching contacts.</p>
        )}
        {contacts.map((person) => (
          <button
            key={person.id}
            type="button"
            aria-pressed={isChosen(person)}
            onClick={() => toggle(person)}
            className={classes(MENU_ROW_CLASS, "min-h-10")}
          >
            <Avatar size="md" initials={nameInitials(person.name)} seed={person.name} />
            <span className="min-w-0 flex-1">
              <span className="block truncate">{person.name}</span>
              {person.email && (
                <span className="block truncate text-muted text-small">{person.email}</span>
              )}
            </span>
            {person.company && person.company.id !== companyId && (
              <span className="truncate text-small text-warning">at {person.company.name}</span>
            )}
            {isChosen(person) && <span className="text-muted text-small">Added</span>}
          </button>
        ))}
      </Suggestions>
    </div>
  );
}

interface PersonChipProps {
  person: PickedContact;
  onRemove: (person: PickedContact) => void;
}

/** Memoised, because a company may have hundreds of people, and the form renders at each key. */
const PersonChip = memo(({ person, onRemove }: PersonChipProps) => (
  <span className="inline-flex h-6.5 max-w-full items-center gap-1.5 rounded-full bg-fill pr-1 pl-1 text-small">
    <Avatar size={18} initials={nameInitials(person.name)} seed={person.name} />
    <span className="truncate">{person.name}</span>
    <ChipRemoveButton
      label={`Remove ${person.name}`}
      onClick={() => onRemove(person)}
      className="hover:bg-pressed"
    />
  </span>
));
