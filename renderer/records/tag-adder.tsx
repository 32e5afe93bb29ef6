/** The tags of a record, and a menu to add or create one. */
import { Plus } from "lucide-react";
import { type FormEvent, useRef, useState } from "react";
import { toast } from "sonner";
import type { RecordTag } from "../../domain/api/tags.ts";
import { apiClient } from "../api/client.ts";
import { SecondaryButton } from "../ui/button.tsx";
import { TextInput } from "../ui/input.tsx";
import { MENU_ROW_CLASS, Popover } from "../ui/menu.tsx";
import { ColourDot, FilterChip } from "../ui/pill.tsx";
import { TagChip, TagColourPicker } from "../ui/tag-chip.tsx";
import { DEFAULT_TAG_COLOR, normalizeTagColor } from "../ui/tags.ts";
import { useLoad } from "../ui/use-load.ts";

interface TagAdderProps {
  value: readonly RecordTag[];
  onChange: (tags: RecordTag[]) => void;
  /** The name of a new tag. The form saves it too, even if the user didn't click "Create". */
  typed: string;
  onType: (name: string) => void;
}

export function TagAdder(props: TagAdderProps) {
  const { value, onChange, typed, onType } = props;
  const [open, setOpen] = useState(false);
  /** While a tag is being created, the user may choose others, or type another name. */
  const latest = useRef(props);
  latest.current = props;
  return (
    <div className="flex flex-wrap items-center gap-1.5">
      {value.map((tag) => (
        <TagChip
          key={tag.id}
          tag={tag}
          onRemove={() => onChange(value.filter(({ id }) => id !== tag.id))}
        />
      ))}
      <Popover
        open={open}
        onOpenChange={setOpen}
        width={240}
        label="Add tag"
        trigger={
          <FilterChip
            dashed
            icon={Plus}
            label={typed.trim() || "add tag"}
            className="h-5.5! px-2! text-[11.5px]!"
          />
        }
      >
        <TagChoice
          chosen={value}
          name={typed}
          onType={onType}
          onPick={(tag) => {
            const { value, typed: now, onChange, onType } = latest.current;
            if (!value.some(({ id }) => id === tag.id)) onChange([...value, tag]);
            if (now !== typed) return;
            onType("");
            setOpen(false);
          }}
        />
      </Popover>
    </div>
  );
}

interface TagChoiceProps {
  chosen: readonly RecordTag[];
  onPick: (tag: RecordTag) => void;
  name: string;
  onType: (name: string) => void;
}

function TagChoice({ chosen, onPick, name, onType }: TagChoiceProps) {
  const tags = useLoad(() => apiClient.tags.list(), []);
  const [color, setColor] = useState(DEFAULT_TAG_COLOR);
  const [creating, setCreating] = useState(false);
  const others =
    tags.state === "loaded"
      ? tags.value.filter((tag) => !chosen.some(({ id }) => id === tag.id))
      : [];

  async function create(event: FormEvent) {
    event.preventDefault();
    // Don't submit the outer form.
    event.stopPropagation();
    if (!name.trim() || creating) return;
    setCreating(true);
    try {
      onPick(await apiClient.tags.create({ name: name.trim(), color }));
    } catch {
      toast.error("Failed to create tag.");
    }
    setCreating(false);
  }

  return (
    <>
      {tags.state === "loaded" && others.length === 0 && (
        <p className="px-2 py-1.5 text-muted">No more tags to add.</p>
      )}
      <div className="max-h-50 overflow-y-auto">
        {others.map((tag) => (
          <button key={tag.id} type="button" onClick={() => onPick(tag)} className={MENU_ROW_CLASS}>
            <ColourDot color={normalizeTagColor(tag.color)} />
            <span className="truncate">{tag.name}</span>
          </button>
        ))}
      </div>
      <form
        onSubmit={create}
        className="mt-1 flex flex-col gap-2 border-line border-t px-2 pt-2 pb-1.5"
      >
        <h3 className="font-medium text-muted text-small">Create new</h3>
        <TextInput
          aria-label="Tag name"
          value={name}
          placeholder="Tag name…"
          onChange={({ target }) => onType(target.value)}
        />
        <TagColourPicker value={color} onChange={setColor} />
        <SecondaryButton type="submit" size="sm" disabled={!name.trim() || creating}>
          {creating ? "…" : "Create"}
        </SecondaryButton>
      </form>
    </>
  );
}
