/** The tags in the head of a record's page, changed in place. */
import { Tag as TagIcon } from "lucide-react";
import { type ReactNode, useState } from "react";
import { toast } from "sonner";
import type { RecordTag } from "../../domain/api/tags.ts";
import { cleanErrorMessage } from "../ui/error-text.ts";
import { focusFirst } from "../ui/focus.ts";
import { FilterChip } from "../ui/pill.tsx";
import { TagChip } from "../ui/tag-chip.tsx";
import { addTagByName } from "./new-tags.ts";
import { TagInput } from "./tag-input.tsx";

interface TagRowProps {
  tags: readonly RecordTag[];
  /** Each change is to be saved at once. */
  onChange: (tags: RecordTag[]) => void;
  /** Further chips of the page. */
  extra?: ReactNode;
}

export function TagRow({ tags, onChange, extra }: TagRowProps) {
  const [editing, setEditing] = useState(false);
  const [typed, setTyped] = useState("");
  /** What was typed and not added counts too. */
  async function finish() {
    try {
      const all = await addTagByName(typed, tags, [...tags]);
      if (all.length > tags.length) onChange(all);
      setTyped("");
      setEditing(false);
    } catch (failure) {
      toast.error("Could not create that tag.", { description: cleanErrorMessage(failure) });
    }
  }
  if (editing) {
    return (
      <div ref={beginWith} className="w-96 max-w-full">
        <TagInput allTags={tags} value={tags} onChange={onChange} onQueryChange={setTyped} />
        <button
          type="button"
          onClick={finish}
          className="mt-1 font-medium text-second text-small hover:text-ink"
        >
          Done
        </button>
      </div>
    );
  }
  return (
    <>
      {tags.map((tag) => (
        <TagChip key={tag.id} tag={tag} className="h-5.5! px-2.5!" />
      ))}
      {extra}
      <FilterChip
        dashed
        icon={TagIcon}
        label={tags.length > 0 ? "Tag" : "Add tag"}
        title="Edit tags"
        onClick={() => setEditing(true)}
        className="h-5.5! px-2!"
      />
    </>
  );
}

const beginWith = (editor: HTMLElement | null) => {
  if (editor) focusFirst(editor);
};
