/** Shows the dragged block beside the pointer, and tells screen readers where it would be dropped. */
import { createPortal } from "react-dom";
import { findBlock, ROOT } from "../../../domain/email-design/tree.ts";
import { BLOCK_ICONS, labelOf } from "./kinds.ts";
import { useBuilder, useView } from "./view.ts";

export function DragPreview() {
  const dragged = useView((view) => view.dragged);
  const pointer = useView((view) => view.pointer);
  const words = useTargetText();
  const Icon = dragged && BLOCK_ICONS[dragged.type];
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
          {labelOf(dragged.type)}
        </span>
      )}
    </>,
    document.body,
  );
}

function useTargetText(): string {
  const { blocks } = useBuilder();
  const dragged = useView((view) => view.dragged);
  const target = useView((view) => view.target);
  if (!dragged) return "";
  const next = target && findBlock(blocks(), target)?.block;
  const where = next
    ? `before ${labelOf(next.type)}`
    : target === ROOT
      ? "at the end of the letter"
      : target
        ? "at the end of a column or box"
        : "nowhere";
  return `${labelOf(dragged.type)}: ${where}`;
}
