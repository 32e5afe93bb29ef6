/** A field with the chosen tags as chips. Typing finds or creates a tag. */
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import { classes } from "../ui/classes.ts";
import { FIELD_CLASS } from "../ui/input.tsx";
import { MENU_ROW_CLASS } from "../ui/menu.tsx";
import { ChipRemoveButton, ColourDot } from "../ui/pill.tsx";
import { matchesSearch } from "../ui/search.ts";
import { Suggestions } from "../ui/suggestions.tsx";
import { TagColourPicker } from "../ui/tag-chip.tsx";
import { findTagByName, NEW_TAG_COLORS, normalizeTagColor, type Tag } from "../ui/tags.ts";
import { tagNamesIn } from "./new-tags.ts";
import { type NewTag, useTagChoice } from "./tag-choice.ts";

interface TagInputProps {
  allTags: readonly Tag[];
  value: readonly Tag[];
  onChange: (tags: Tag[]) => void;
  /** Text that was typed when the form was last open. */
  typed?: string;
  /** Gets the names that aren't chosen yet, separated by commas, for a form that saves them too. */
  onQueryChange?: (text: string) => void;
  /** Shows the button "Done", which first adds the typed tag. */
  onDone?: () => void;
  id?: string;
}

export function TagInput(props: TagInputProps) {
  const { value, onQueryChange, onDone } = props;
  const { known, pendingTags, choose, remove, chooseNamed, whenCreated } = useTagChoice(props);
  const [text, setText] = useState(props.typed ?? "");
  const [open, setOpen] = useState(false);
  const [colour, setColour] = useState<string>(NEW_TAG_COLORS[0]);

  const name = text.trim();
  const suggestions = known
    .filter((tag) => !value.some(({ id }) => id === tag.id))
    .filter((tag) => matchesSearch([tag.name], name))
    .slice(0, 10);
  const isNew = name !== "" && !findTagByName(known, name);

  const reportQuery = useRef(onQueryChange);
  reportQuery.current = onQueryChange;
  const unchosen = [...pendingTags.map((tag) => tag.name), text].filter(Boolean).join(", ");
  useEffect(() => reportQuery.current?.(unchosen), [unchosen]);

  /** Returns whether all typed tags were chosen. */
  async function add(): Promise<boolean> {
    setText("");
    const added = tagNamesIn(text).map(async (name) => {
      const isChosen = await chooseNamed(name, colour);
      if (!isChosen) setText((now) => now || name);
      return isChosen;
    });
    return (await Promise.all(added)).every(Boolean);
  }
  async function finish() {
    const isAdded = await add();
    await whenCreated();
    if (isAdded) onDone?.();
  }
  function onKeyDown(event: KeyboardEvent) {
    if (event.nativeEvent.isComposing) return;
    const last = value.at(-1);
    if (event.key === "Enter" || event.key === ",") {
      event.preventDefault();
      void add();
    } else if (event.key === "Backspace" && text === "" && last) {
      remove(last);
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
        <ChosenTag key={tag.id} tag={tag} onRemove={() => remove(tag)} />
      ))}
      {pendingTags.map((tag) => (
        <ChosenTag key={tag.name} tag={tag} />
      ))}
      <input
        id={props.id}
        // In a form, the field has a label.
        aria-label={props.id ? undefined : "Tags"}
        value={text}
        placeholder={
          value.length + pendingTags.length === 0 ? "Type to filter or create…" : undefined
        }
        onChange={(event) => {
          setText(event.target.value);
          setOpen(true);
        }}
        onFocus={() => setOpen(true)}
        onKeyDown={onKeyDown}
        className="h-5 min-w-24 flex-1 bg-transparent pl-1 outline-none"
      />
    </div>
  );

  return (
    <>
      <Suggestions
        open={open && (suggestions.length > 0 || name !== "")}
        onClose={() => setOpen(false)}
        label="Tags"
        field={field}
      >
        {suggestions.map((tag) => (
          <button
            key={tag.id}
            type="button"
            onClick={() => {
              choose(tag);
              setText("");
            }}
            className={MENU_ROW_CLASS}
          >
            <ColourDot color={normalizeTagColor(tag.color)} />
            <span className="truncate">{tag.name}</span>
          </button>
        ))}
        {isNew && (
          <div className="flex flex-col gap-2 p-2">
            <TagColourPicker value={colour} onChange={setColour} colours={NEW_TAG_COLORS} />
            <button
              type="button"
              onClick={add}
              className={classes(MENU_ROW_CLASS, "-mx-2 w-auto font-medium")}
            >
              <span className="truncate">Create "{name}"</span>
            </button>
          </div>
        )}
      </Suggestions>
      {onDone && (
        <button
          type="button"
          onClick={finish}
          className="mt-1 font-medium text-second text-small hover:text-ink"
        >
          Done
        </button>
      )}
    </>
  );
}

/** Without `onRemove`, the tag is still being created. */
function ChosenTag({ tag, onRemove }: { tag: NewTag; onRemove?: () => void }) {
  return (
    <span
      style={{ background: normalizeTagColor(tag.color) }}
      className={classes(
        "inline-flex h-5 max-w-full items-center rounded-full pl-2 font-semibold text-[11.5px] text-white",
        onRemove ? "pr-0.5" : "animate-breathe pr-2",
      )}
    >
      <span className="truncate">{tag.name}</span>
      {onRemove && (
        <ChipRemoveButton
          label={`Remove ${tag.name}`}
          onClick={onRemove}
          className="hover:bg-black/20"
        />
      )}
    </span>
  );
}
