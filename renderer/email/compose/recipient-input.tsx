/** Addresses separated by commas; contacts are offered for the one being typed. */
import { type KeyboardEvent, useEffect, useId, useState } from "react";
import type { OfferedContact } from "../../../bridge/contract/contacts.ts";
import { isEmailAddress } from "../../../domain/email-text.ts";
import { apiClient } from "../../api/client.ts";
import { contactFullName } from "../../records/contact-name.ts";
import { Avatar } from "../../ui/avatar.tsx";
import { classes } from "../../ui/classes.ts";
import { TextInput } from "../../ui/input.tsx";
import { Suggestions } from "../../ui/menu.tsx";
import { useDebounced } from "../../ui/use-debounced.ts";
import { useLoad } from "../../ui/use-load.ts";

interface EmailRecipientInputProps {
  label: string;
  value: string;
  onChange: (addresses: string) => void;
  onPick?: (contact: OfferedContact) => void;
  placeholder: string;
  autoFocus?: boolean;
}

const MOST_OFFERED = 20;

export function EmailRecipientInput(props: EmailRecipientInputProps) {
  const { label, value, onChange, onPick, placeholder, autoFocus } = props;
  const listId = useId();
  const [isOpen, setOpen] = useState(false);
  const { before, token } = lastAddress(value);
  const sought = useDebounced(token);
  const found = useLoad(
    async () => ({
      by: sought,
      contacts: isOpen ? await apiClient.contacts.pick(sought, "email") : [],
    }),
    [sought, isOpen],
    { keep: true },
  );
  const offered = found.state === "loaded" ? found.value.contacts.slice(0, MOST_OFFERED) : [];
  const isFound = found.state === "loaded" && !found.refreshing && found.value.by === token;
  const [marked, setMarked] = useState({ among: offered.length, at: 0 });
  const at = marked.among === offered.length ? marked.at : 0;
  const mark = (place: number) => setMarked({ among: offered.length, at: place });

  function pick(contact: OfferedContact) {
    onChange(`${before}${contact.email}, `);
    onPick?.(contact);
    setOpen(false);
  }
  /** Enter came before the answer to what had been typed. */
  const [awaited, setAwaited] = useState<string | null>(null);
  useEffect(() => {
    if (awaited === null || (awaited === token && !isFound)) return;
    setAwaited(null);
    if (awaited === token && offered[0]) pick(offered[0]);
  }, [awaited, token, isFound]);

  function onKeyDown(event: KeyboardEvent) {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (step && isOpen && offered.length > 0) {
      event.preventDefault();
      event.stopPropagation();
      mark(Math.min(offered.length - 1, Math.max(0, at + step)));
    } else if (event.key === "Enter" && token) {
      event.preventDefault();
      const chosen = isOpen && isFound && offered[at];
      // Whoever types a whole address means that one, not somebody whose address holds it.
      const isWhole = isEmailAddress(token) && at === 0;
      if (chosen && (!isWhole || chosen.email?.toLowerCase() === token.toLowerCase())) pick(chosen);
      else if (isWhole) {
        onChange(`${before}${token}, `);
        setOpen(false);
      } else if (isOpen && !isFound) setAwaited(token);
    }
  }

  const isShown = isOpen && offered.length > 0;
  return (
    <Suggestions
      open={isShown}
      onClose={() => setOpen(false)}
      label={`Contacts for ${label}`}
      field={
        <TextInput
          role="combobox"
          aria-label={label}
          aria-expanded={isShown}
          aria-controls={isShown ? listId : undefined}
          aria-activedescendant={isShown ? `${listId} ${at}` : undefined}
          autoComplete="off"
          spellCheck={false}
          autoFocus={autoFocus}
          value={value}
          placeholder={placeholder}
          onFocus={() => setOpen(true)}
          onKeyDown={onKeyDown}
          onChange={({ target }) => {
            onChange(target.value);
            setOpen(true);
          }}
        />
      }
    >
      <div id={listId} role="listbox" aria-label={`Contacts for ${label}`}>
        {offered.map((contact, index) => (
          <button
            key={contact.id}
            id={`${listId} ${index}`}
            type="button"
            role="option"
            tabIndex={-1}
            aria-selected={index === at}
            // The field keeps the focus.
            onMouseDown={(event) => event.preventDefault()}
            onMouseMove={() => index !== at && mark(index)}
            onClick={() => pick(contact)}
            className={classes(
              "flex h-10 w-full items-center gap-2.5 rounded-md px-2 text-left",
              index === at && "bg-fill",
            )}
          >
            <Avatar
              size={28}
              contactId={contact.id}
              firstName={contact.first_name}
              lastName={contact.last_name}
            />
            <span className="min-w-0 truncate">{contactFullName(contact)}</span>
            <span className="min-w-0 flex-1 truncate text-muted text-small">{contact.email}</span>
          </button>
        ))}
      </div>
    </Suggestions>
  );
}

/** The address being typed, and all that stands before it. */
function lastAddress(text: string): { before: string; token: string } {
  const comma = text.lastIndexOf(",") + 1;
  const rest = text.slice(comma);
  const before = text.slice(0, comma) + (comma > 0 && rest.startsWith(" ") ? " " : "");
  return { before, token: rest.trim() };
}
