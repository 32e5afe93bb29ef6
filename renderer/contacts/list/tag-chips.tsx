/** Filters the contacts by one tag. Pinned tags are chips, the others are in a list. */
import type { TagRecord } from "../../../domain/api/tags.ts";
import { OverflowChipBar } from "../../records/list/overflow-chip-bar.tsx";

interface ContactTagChipsProps {
  tags: readonly TagRecord[];
  /** The name of the chosen tag. */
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
      // Without chips beside it, the button must say what its list contains.
      moreLabel={pinned.length > 0 ? "More" : "Tag filter"}
      hideAll={pinned.length === 0 && active === null}
    />
  );
}
