/** What follows the pointer while a block is carried, and the same in words for who doesn't see it. */
import { createPortal } from "react-dom";
import { findBlock, ROOT } from "../../../domain/letter/tree.ts";
import { BLOCK_ICONS, labelOf } from "./kinds.ts";
import { useBuilder, useView } from "./view.ts";

export function CarriedChip() {
  const carried = useView((view) => view.carried);
  const pointer = useView((view) => view.pointer);
  const words = useWhere();
  const Icon = carried && BLOCK_ICONS[carried.type];
  return createPortal(
    <>
      <p role="status" className="sr-only">
        {words}
      </p>
      {Icon && pointer && (
        <span
          style={{ left: pointer.x + 8, top: pointer.y - 16 }}
          className="layer-float pointer-events-none fixed flex h-8 items-center gap-2 rounded-md bg-float px-3 font-medium text-body text-ink shadow-float"
        >
          <Icon size={14} className="text-second" />
          {labelOf(carried.type)}
        </span>
      )}
    </>,
    document.body,
  );
}

function useWhere(): string {
  const { blocks } = useBuilder();
  const carried = useView((view) => view.carried);
  const place = useView((view) => view.place);
  if (!carried) return "";
  const next = place && findBlock(blocks(), place)?.block;
  const where = next
    ? `before ${labelOf(next.type)}`
    : place === ROOT
      ? "at the end of the letter"
      : place
        ? "at the end of a column or box"
        : "nowhere";
  return `${labelOf(carried.type)}: ${where}`;
}
