/** Narrows the contacts to those with one tag: pinned tags as chips, the others in a list. */
import type { TagRecord } from "../../../domain/api/tags.ts";
import { OverflowChipBar } from "../../records/list/overflow-chip-bar.tsx";

interface ContactTagChipsProps {
  tags: readonly TagRecord[];
  /** A tag's name. */
  active: string | null;
  onPick: (name: string | null) => void;
}

export function ContactTagChips({ tags, active, onPick }: ContactTagChipsProps) {
  const pinned = tags.filter((tag) => tag.is_pinned).sort((a, b) => a.position - b.position);
  const others = tags.filter((tag) => !tag.is_pinned);
  const value = ({ name, color, is_pinned }: TagRecord) => ({
    name,
    leadingDot: color,
    dropdownOnly: !is_pinned,
  });
  return (
    <OverflowChipBar
      values={[...pinned, ...others].map(value)}
      activeValue={active}
      onSelect={onPick}
      maxChips={50}
      sortMode="input-order"
      allLabel="Any tag"
      // Alone in the line, it has to say what it holds.
      moreLabel={pinned.length > 0 ? "More" : "Tag filter"}
      hideAll={pinned.length === 0 && active === null}
    />
  );
}
