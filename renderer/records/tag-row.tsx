/** The tags in the header of a record's page, edited in place. */
import { Tag as TagIcon } from "lucide-react";
import { type ReactNode, useState } from "react";
import type { RecordTag } from "../../domain/api/tags.ts";
import { focusFirst, takeFocus } from "../ui/focus.ts";
import { FilterChip } from "../ui/pill.tsx";
import { TagChip } from "../ui/tag-chip.tsx";
import { TagInput } from "./tag-input.tsx";

interface TagRowProps {
  tags: readonly RecordTag[];
  /** Called after each change, which must be saved at once. */
  onChange: (tags: RecordTag[]) => void;
  /** More chips. */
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
        // After "Done", the focus returns to this button.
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
