/** Chosen tags as chips in a field that finds a tag by typing, or makes it. */
import { Check } from "lucide-react";
import { type KeyboardEvent, useState } from "react";
import { toast } from "sonner";
import { apiClient } from "../api/client.ts";
import { classes } from "../ui/classes.ts";
import { cleanErrorMessage } from "../ui/error-text.ts";
import { FIELD_CLASS } from "../ui/input.tsx";
import { MENU_ROW_CLASS, Suggestions } from "../ui/menu.tsx";
import { ChipRemoveButton, ColourDot } from "../ui/pill.tsx";
import { matchesSearch } from "../ui/search.ts";
import { TagColourPicker } from "../ui/tag-chip.tsx";
import { findTagByName, NEW_TAG_COLORS, normalizeTagColor, type Tag } from "../ui/tags.ts";
import { useLoad } from "../ui/use-load.ts";
import { createOrFindTag } from "./new-tags.ts";

interface TagInputProps {
  allTags: readonly Tag[];
  value: readonly Tag[];
  onChange: (tags: Tag[]) => void;
  /** What had been typed when the form was last open. */
  typed?: string;
  onQueryChange?: (text: string) => void;
  id?: string;
}

export function TagInput(props: TagInputProps) {
  const { value, onChange, onQueryChange } = props;
  const [text, setText] = useState(props.typed ?? "");
  const [open, setOpen] = useState(false);
  const [colour, setColour] = useState<string>(NEW_TAG_COLORS[0]);
  const [creating, setCreating] = useState(false);
  const { known, learn } = useKnownTags(props.allTags);

  const name = text.trim();
  const suggestions = known
    .filter((tag) => !value.some(({ id }) => id === tag.id))
    .filter((tag) => matchesSearch([tag.name], name))
    .slice(0, 10);
  const isNew = name !== "" && !findTagByName(known, name);

  function type(next: string) {
    setText(next);
    onQueryChange?.(next);
  }
  function add(tag: Tag) {
    if (!value.some(({ id }) => id === tag.id)) onChange([...value, tag]);
    type("");
  }
  async function create() {
    if (!isNew || creating) return;
    setCreating(true);
    try {
      const tag = await createOrFindTag(name, colour);
      learn(tag);
      add(tag);
    } catch (failure) {
      toast.error("Could not create that tag.", { description: cleanErrorMessage(failure) });
    } finally {
      setCreating(false);
    }
  }
  function onKeyDown(event: KeyboardEvent) {
    if (event.nativeEvent.isComposing) return;
    if (event.key === "Enter" || event.key === ",") {
      event.preventDefault();
      const existing = name && findTagByName(known, name);
      if (existing) add(existing);
      else void create();
    } else if (event.key === "Backspace" && text === "") {
      onChange(value.slice(0, -1));
    }
  }

  const field = (
    <div
      className={classes(
        FIELD_CLASS,
        "flex min-h-8.5 flex-wrap items-center gap-1 py-1.5 pl-1.5 max-md:min-h-11.5",
      )}
    >
      {value.map((tag) => (
        <ChosenTag
          key={tag.id}
          tag={tag}
          onRemove={() => onChange(value.filter(({ id }) => id !== tag.id))}
        />
      ))}
      <input
        id={props.id}
        value={text}
        placeholder={value.length === 0 ? "Type to filter or create…" : undefined}
        onChange={(event) => {
          type(event.target.value);
          setOpen(true);
        }}
        onFocus={() => setOpen(true)}
        onKeyDown={onKeyDown}
        className="h-5 min-w-24 flex-1 bg-transparent pl-1 outline-none"
      />
    </div>
  );

  return (
    <Suggestions
      open={open && (suggestions.length > 0 || name !== "")}
      onClose={() => setOpen(false)}
      label="Tags"
      field={field}
    >
      {suggestions.map((tag) => (
        <button key={tag.id} type="button" onClick={() => add(tag)} className={MENU_ROW_CLASS}>
          <ColourDot color={normalizeTagColor(tag.color)} />
          <span className="truncate">{tag.name}</span>
        </button>
      ))}
      {isNew && (
        <div className="flex flex-col gap-2 p-2">
          <TagColourPicker value={colour} onChange={setColour} colours={NEW_TAG_COLORS} />
          <button
            type="button"
            disabled={creating}
            onClick={create}
            className={classes(MENU_ROW_CLASS, "-mx-2 w-auto font-medium disabled:opacity-40")}
          >
            {creating && <Check size={13} className="animate-breathe" />}
            <span className="truncate">Create "{name}"</span>
          </button>
        </div>
      )}
    </Suggestions>
  );
}

function ChosenTag({ tag, onRemove }: { tag: Tag; onRemove: () => void }) {
  return (
    <span
      style={{ background: normalizeTagColor(tag.color) }}
      className="inline-flex h-5 max-w-full items-center rounded-full pr-0.5 pl-2 font-semibold text-[11.5px] text-white"
    >
      <span className="truncate">{tag.name}</span>
      <ChipRemoveButton
        label={`Remove ${tag.name}`}
        onClick={onRemove}
        className="hover:bg-black/20"
      />
    </span>
  );
}

/** The page's tags, then those of the account that it didn't give; without an answer the page's alone. */
function useKnownTags(allTags: readonly Tag[]) {
  const account = useLoad(() => apiClient.tags.list(), []);
  const [created, setCreated] = useState<Tag[]>([]);
  const byId = new Map<string, Tag>();
  for (const tag of [...allTags, ...(account.state === "there" ? account.value : []), ...created]) {
    if (!byId.has(tag.id)) byId.set(tag.id, tag);
  }
  return {
    known: [...byId.values()],
    learn: (tag: Tag) => setCreated((tags) => [...tags, tag]),
  };
}
