/** An input for addresses separated by commas. Suggests contacts for the address being typed. */
import { type KeyboardEvent, useEffect, useId, useState } from "react";
import type { OfferedContact } from "../../../bridge/contract/contacts.ts";
import { isEmailAddress } from "../../../domain/email-text.ts";
import { apiClient } from "../../api/client.ts";
import { contactFullName } from "../../records/contact-name.ts";
import { Avatar } from "../../ui/avatar.tsx";
import { classes } from "../../ui/classes.ts";
import { TextInput } from "../../ui/input.tsx";
import { Suggestions } from "../../ui/suggestions.tsx";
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

const MAX_SUGGESTIONS = 20;

export function EmailRecipientInput(props: EmailRecipientInputProps) {
  const { label, value, onChange, onPick, placeholder, autoFocus } = props;
  const listId = useId();
  const [isOpen, setOpen] = useState(false);
  const { before, token } = lastAddress(value);
  const query = useDebounced(token);
  /** The text for which the user has pressed Enter before its suggestions have loaded. */
  const [awaited, setAwaited] = useState<string | null>(null);
  // Leaving the field closes the list, but the user still waits for the choice.
  const isNeeded = isOpen || awaited !== null;
  const load = useLoad(
    async () => ({
      query,
      contacts: isNeeded ? await apiClient.contacts.pick(query, "email") : [],
    }),
    [query, isNeeded],
    { keep: true },
  );
  const suggestions = load.state === "loaded" ? load.value.contacts.slice(0, MAX_SUGGESTIONS) : [];
  const isCurrent = load.state === "loaded" && !load.refreshing && load.value.query === token;
  const { length } = suggestions;
  // When the list changes, its first row is active again.
  const [active, setActive] = useState({ length, index: 0 });
  const activeIndex = active.length === length ? active.index : 0;
  const activate = (index: number) => setActive({ length, index });

  function pick(contact: OfferedContact) {
    onChange(`${before}${contact.email}, `);
    onPick?.(contact);
    setOpen(false);
  }
  useEffect(() => {
    if (awaited === null || (awaited === token && !isCurrent)) return;
    setAwaited(null);
    if (awaited === token && suggestions[0]) pick(suggestions[0]);
  }, [awaited, token, isCurrent]);

  function onKeyDown(event: KeyboardEvent) {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (step && isOpen && length > 0) {
      event.preventDefault();
      event.stopPropagation();
      activate(Math.min(length - 1, Math.max(0, activeIndex + step)));
    } else if (event.key === "Enter" && token) {
      event.preventDefault();
      const chosen = isOpen && isCurrent && suggestions[activeIndex];
      // A complete address counts as typed, even if it is a part of a contact's address.
      const isComplete = isEmailAddress(token) && activeIndex === 0;
      if (chosen && (!isComplete || chosen.email?.toLowerCase() === token.toLowerCase())) {
        pick(chosen);
      } else if (isComplete) {
        onChange(`${before}${token}, `);
        setOpen(false);
      } else if (isOpen && !isCurrent) setAwaited(token);
    }
  }

  const isShown = isOpen && length > 0;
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
          aria-activedescendant={isShown ? `${listId} ${activeIndex}` : undefined}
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
        {suggestions.map((contact, index) => (
          <button
            key={contact.id}
            id={`${listId} ${index}`}
            type="button"
            role="option"
            tabIndex={-1}
            aria-selected={index === activeIndex}
            // Keeps the focus in the field.
            onMouseDown={(event) => event.preventDefault()}
            onMouseMove={() => index !== activeIndex && activate(index)}
            onClick={() => pick(contact)}
            className={classes(
              "flex h-10 w-full items-center gap-2.5 rounded-md px-2 text-left",
              index === activeIndex && "bg-fill",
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

/** Returns the address being typed, and the text before it. */
function lastAddress(text: string): { before: string; token: string } {
  const comma = text.lastIndexOf(",") + 1;
  const rest = text.slice(comma);
  const before = text.slice(0, comma) + (comma > 0 && rest.startsWith(" ") ? " " : "");
  return { before, token: rest.trim() };
}
