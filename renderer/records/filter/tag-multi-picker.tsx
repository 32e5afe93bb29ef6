/** Chooses tags by name. The user can also enter a name that no tag has. */
import { type KeyboardEvent, useState } from "react";
import { apiClient } from "../../api/client.ts";
import { classes } from "../../ui/classes.ts";
import { FIELD_CLASS } from "../../ui/input.tsx";
import { MENU_ROW_CLASS } from "../../ui/menu.tsx";
import { ChipRemoveButton, ColourDot } from "../../ui/pill.tsx";
import { matchesSearch } from "../../ui/search.ts";
import { Suggestions } from "../../ui/suggestions.tsx";
import { normalizeTagColor } from "../../ui/tags.ts";
import { useLoad } from "../../ui/use-load.ts";

interface TagMultiPickerProps {
  value: readonly string[];
  onChange: (names: string[]) => void;
}

export function TagMultiPicker({ value, onChange }: TagMultiPickerProps) {
  const [text, setText] = useState("");
  const [open, setOpen] = useState(false);
  const load = useLoad(() => apiClient.tags.list(), []);
  const tags = load.state === "loaded" ? load.value : [];
  const suggestions = tags
    .filter(({ name }) => !value.includes(name) && matchesSearch([name], text))
    .slice(0, 20);

  function pick(name: string) {
    if (name && !value.includes(name)) onChange([...value, name]);
    setText("");
  }
  function onKeyDown(event: KeyboardEvent) {
    if (event.nativeEvent.isComposing) return;
    if (event.key === "Enter") {
      event.preventDefault();
      pick(suggestions[0]?.name ?? text.trim());
    } else if (event.key === "Backspace" && text === "" && value.length > 0) {
      onChange(value.slice(0, -1));
    }
  }

  const field = (
    <div
      className={classes(FIELD_CLASS, "flex min-h-8.5 flex-wrap items-center gap-1 py-1 pl-1.5")}
    >
      {value.map((name) => (
        <span
          key={name}
          className="inline-flex h-5 max-w-full items-center rounded-full bg-fill pr-0.5 pl-2 font-medium text-[11.5px]"
        >
          <span className="truncate">{name}</span>
          <ChipRemoveButton
            label={`Remove ${name}`}
            onClick={() => onChange(value.filter((other) => other !== name))}
            className="hover:bg-pressed"
          />
        </span>
      ))}
      <input
        aria-label="Tags"
        value={text}
        placeholder={value.length === 0 ? "Search tags…" : undefined}
        onChange={(event) => {
          setText(event.target.value);
          setOpen(true);
        }}
        onFocus={() => setOpen(true)}
        onKeyDown={onKeyDown}
        className="h-5 min-w-16 flex-1 bg-transparent pl-1 outline-none"
      />
    </div>
  );
  return (
    <Suggestions
      open={open && tags.length > 0}
      onClose={() => setOpen(false)}
      label="Tags"
      field={field}
    >
      {suggestions.length === 0 && (
        <p className="px-2 py-1.5 text-muted">
          {text.trim() ? `No tags match "${text.trim()}".` : "All tags already selected."}
        </p>
      )}
      {suggestions.map(({ id, name, color }) => (
        <button key={id} type="button" onClick={() => pick(name)} className={MENU_ROW_CLASS}>
          <ColourDot color={normalizeTagColor(color)} />
          <span className="truncate">{name}</span>
        </button>
      ))}
    </Suggestions>
  );
}
