import { type FocusEvent, type KeyboardEvent, useRef, useState } from "react";
import { MAX_EXTRA_TAGS } from "../../../domain/import/contacts.ts";
import { classes } from "../../ui/classes.ts";
import { FIELD_CLASS } from "../../ui/input.tsx";
import { MENU_ROW_CLASS } from "../../ui/menu.tsx";
import { ChipRemoveButton } from "../../ui/pill.tsx";
import { matchesSearch } from "../../ui/search.ts";
import { Suggestions } from "../../ui/suggestions.tsx";
import { withTypedTags } from "./extra-tags.ts";

interface ExtraTagsInputProps {
  id?: string;
  tags: string[];
  onChange: (tags: string[]) => void;
  /** Suggested while the user types. */
  tagNames: readonly string[];
  disabled?: boolean;
}

const MAX_SUGGESTIONS = 10;

export function ExtraTagsInput({ id, tags, onChange, tagNames, disabled }: ExtraTagsInputProps) {
  const [text, setText] = useState("");
  const [isOpen, setOpen] = useState(false);
  const list = useRef<HTMLDivElement>(null);

  const typed = text.trim();
  const chosen = new Set(tags.map((tag) => tag.toLowerCase()));
  const suggestions = tagNames
    .filter((name) => !chosen.has(name.toLowerCase()) && matchesSearch([name], text))
    .slice(0, MAX_SUGGESTIONS);
  const isFull = tags.length >= MAX_EXTRA_TAGS;

  function add(typedText: string) {
    const next = withTypedTags(tags, typedText);
    if (!next) return;
    onChange(next);
    setText("");
    setOpen(false);
  }
  function onKeyDown(event: KeyboardEvent) {
    if (event.nativeEvent.isComposing) return;
    if (event.key === "Enter" || event.key === ",") {
      event.preventDefault();
      add(text);
    } else if (event.key === "Backspace" && text === "") {
      onChange(tags.slice(0, -1));
    }
  }
  function onBlur({ relatedTarget }: FocusEvent) {
    // If the focus moves to a suggestion, the user chooses that one, not the typed letters.
    if (!list.current?.contains(relatedTarget)) add(text);
  }

  const field = (
    <div
      className={classes(
        FIELD_CLASS,
        "flex min-h-8.5 flex-wrap items-center gap-1 py-1.5 pl-1.5 max-md:min-h-11.5",
        disabled && "bg-quiet!",
      )}
    >
      {tags.map((tag) => (
        <NeutralChip
          key={tag}
          name={tag}
          onRemove={disabled ? undefined : () => onChange(tags.filter((name) => name !== tag))}
        />
      ))}
      <input
        id={id}
        value={text}
        disabled={disabled || isFull}
        placeholder={isFull ? undefined : "Type a tag and press Enter"}
        onChange={(event) => {
          setText(event.target.value);
          setOpen(true);
        }}
        onKeyDown={onKeyDown}
        onBlur={onBlur}
        className="h-5 min-w-40 flex-1 bg-transparent pl-1 outline-none"
      />
    </div>
  );
  return (
    <Suggestions
      open={isOpen && typed !== "" && suggestions.length > 0}
      onClose={() => setOpen(false)}
      label="Tags"
      field={field}
    >
      <div ref={list}>
        {suggestions.map((name) => (
          <button key={name} type="button" onClick={() => add(name)} className={MENU_ROW_CLASS}>
            <span className="truncate">{name}</span>
          </button>
        ))}
      </div>
    </Suggestions>
  );
}

/** Shows a tag that may not exist yet, so it has no colour. */
export function NeutralChip({ name, onRemove }: { name: string; onRemove?: () => void }) {
  return (
    <span className="inline-flex h-5 max-w-full items-center rounded-full bg-fill px-2 align-middle font-medium text-[11.5px] text-ink">
      <span className="truncate">{name}</span>
      {onRemove && (
        <ChipRemoveButton
          label={`Remove ${name}`}
          onClick={onRemove}
          className="-mr-1 ml-0.5 hover:bg-pressed"
        />
      )}
    </span>
  );
}
