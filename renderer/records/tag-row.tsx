/** The tags in the head of a record's page, changed in place. */
import { Tag as TagIcon } from "lucide-react";
import { type ReactNode, useState } from "react";
import type { RecordTag } from "../../domain/api/tags.ts";
import { focusFirst, takeFocus } from "../ui/focus.ts";
import { FilterChip } from "../ui/pill.tsx";
import { TagChip } from "../ui/tag-chip.tsx";
import { TagInput } from "./tag-input.tsx";

interface TagRowProps {
  tags: readonly RecordTag[];
  /** Each change is to be saved at once. */
  onChange: (tags: RecordTag[]) => void;
  /** Further chips of the page. */
  extra?: ReactNode;
}

export function TagRow({ tags, onChange, extra }: TagRowProps) {
  const [editing, setEditing] = useState<boolean>();
  if (editing) {
    return (
      <div ref={beginWith} className="w-96 max-w-full">
        <TagInput
          allTags={tags}
          value={tags}
          onChange={onChange}
          onDone={() => setEditing(false)}
        />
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
        // Whoever has just pressed "Done" goes on from here.
        ref={editing === false ? takeFocus : undefined}
        onClick={() => setEditing(true)}
        className="h-5.5! px-2!"
      />
    </>
  );
}

const beginWith = (editor: HTMLElement | null) => {
  if (editor) focusFirst(editor);
};
