/** What can be done with a block where it stands. The handle also lifts it by keyboard. */
import { Copy, GripVertical, Trash2 } from "lucide-react";
import type { KeyboardEvent } from "react";
import type { Block } from "../../../domain/letter/letter.ts";
import { duplicateBlock, removeBlock } from "../../../domain/letter/tree.ts";
import { IconButton } from "../../ui/button.tsx";
import { showUndoToast } from "../../ui/toast.tsx";
import { carry } from "./carry.ts";
import { focusHandle } from "./focus.ts";
import { labelOf } from "./kinds.ts";
import { placed, placeOf, placesFor } from "./places.ts";
import { useBuilder } from "./view.ts";

export function BlockTools({ block }: { block: Block }) {
  const builder = useBuilder();
  const { view, editBlocks, blocks } = builder;
  const { id, type } = block;

  /** At once, and stored a moment later, so it can be taken back. */
  function remove() {
    const place = placeOf(id, blocks());
    editBlocks((old) => removeBlock(old, id));
    showUndoToast(`${labelOf(type)} deleted.`, async () =>
      editBlocks((old) => placed(old, block, place)),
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
        onPointerDown={(event) => carry(event, block, builder)}
        onClick={() => view.setState({ selected: id })}
        onKeyDown={useCarryingKeys(block)}
        onBlur={() => view.getState().pointer || view.setState({ carried: null, place: null })}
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

function useCarryingKeys(block: Block) {
  const { view, drop, blocks } = useBuilder();
  return (event: KeyboardEvent) => {
    const { carried, place } = view.getState();
    const step = STEPS[event.key];
    if (event.key === " " || (event.key === "Enter" && carried)) {
      event.preventDefault();
      if (carried) focusHandle(block.id, drop);
      else view.setState({ carried: block, place: placeOf(block.id, blocks()) });
    } else if (carried && step) {
      event.preventDefault();
      const places = [...placesFor(block.id, blocks())];
      const next = places[places.indexOf(place ?? "") + step];
      if (next) view.setState({ place: next });
      requestAnimationFrame(() =>
        document.querySelector("[data-drop-line]")?.scrollIntoView({ block: "center" }),
      );
    } else if (carried && event.key === "Escape") {
      event.stopPropagation();
      view.setState({ carried: null, place: null });
    }
  };
}
