/** The drag handle also works by keyboard. */
import { Copy, GripVertical, Trash2 } from "lucide-react";
import type { KeyboardEvent } from "react";
import type { Block } from "../../../domain/email-design/design.ts";
import { duplicateBlock, removeBlock } from "../../../domain/email-design/tree.ts";
import { IconButton } from "../../ui/button.tsx";
import { showUndoToast } from "../../ui/toast.tsx";
import { startDrag } from "./drag.ts";
import { targetOf, targetsFor, withBlockAt } from "./drop-targets.ts";
import { focusHandle } from "./focus.ts";
import { labelOf } from "./kinds.ts";
import { useBuilder } from "./view.ts";

export function BlockTools({ block }: { block: Block }) {
  const builder = useBuilder();
  const { view, editBlocks, blocks } = builder;
  const { id, type } = block;

  /** Deletes without a question, because the user can undo it. */
  function remove() {
    const target = targetOf(id, blocks());
    editBlocks((old) => removeBlock(old, id));
    showUndoToast(`${labelOf(type)} deleted.`, async () =>
      editBlocks((old) => withBlockAt(old, block, target)),
    );
  }

  return (
    <span className="pointer-events-auto absolute top-2 right-2 z-20 flex rounded-md bg-float text-ink shadow-float [zoom:calc(1/var(--scale))] max-lg:right-auto max-lg:left-2">
      <IconButton
        icon={GripVertical}
        size={28}
        label="Drag"
        data-handle
        title="Drag, or press Space and carry it with the arrow keys"
        onPointerDown={(event) => startDrag(event, block, builder)}
        onClick={() => view.setState({ selected: id })}
        onKeyDown={useDragKeys(block)}
        onBlur={() => view.getState().pointer || view.setState({ dragged: null, target: null })}
        className="cursor-grab touch-none"
      />
      <IconButton
        icon={Copy}
        size={28}
        label="Duplicate"
        onClick={() => editBlocks((old) => duplicateBlock(old, id))}
      />
      <IconButton icon={Trash2} size={28} label="Delete" onClick={remove} />
    </span>
  );
}

const STEPS: Record<string, number> = { ArrowDown: 1, ArrowRight: 1, ArrowUp: -1, ArrowLeft: -1 };

function useDragKeys(block: Block) {
  const { view, drop, blocks } = useBuilder();
  return (event: KeyboardEvent) => {
    const { dragged, target } = view.getState();
    const step = STEPS[event.key];
    if (event.key === " " || (event.key === "Enter" && dragged)) {
      event.preventDefault();
      if (dragged) focusHandle(block.id, drop);
      else view.setState({ dragged: block, target: targetOf(block.id, blocks()) });
    } else if (dragged && step) {
      event.preventDefault();
      const targets = [...targetsFor(block.id, blocks())];
      const next = targets[targets.indexOf(target ?? "") + step];
      if (next) view.setState({ target: next });
      requestAnimationFrame(() =>
        document.querySelector("[data-drop-line]")?.scrollIntoView({ block: "center" }),
      );
    } else if (dragged && event.key === "Escape") {
      event.stopPropagation();
      view.setState({ dragged: null, target: null });
    }
  };
}
