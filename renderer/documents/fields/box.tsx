import { type CSSProperties, type KeyboardEvent, type PointerEvent, useRef, useState } from "react";
import type { SigningField } from "../../../domain/api/documents.ts";
import { SIGNING_FIELDS } from "../../../domain/signing.ts";
import { classes } from "../../ui/classes.ts";
import { type Box, movedBy, sizedBy } from "./marks.ts";

interface FieldBoxProps {
  field: SigningField;
  colour: string;
  /** The name of the person who fills it in. */
  who: string;
  isSelected: boolean;
  /** True right after the field was placed, so that the arrow keys move it at once. */
  takesFocus: boolean;
  onSelect: () => void;
  onChange: (box: Box) => void;
  onDelete: () => void;
}

const STEP_PX = 2;

const ARROWS: Record<string, readonly [right: number, down: number] | undefined> = {
  ArrowLeft: [-STEP_PX, 0],
  ArrowRight: [STEP_PX, 0],
  ArrowUp: [0, -STEP_PX],
  ArrowDown: [0, STEP_PX],
};

export function FieldBox(props: FieldBoxProps) {
  const { field, colour, who, isSelected, takesFocus, onSelect, onChange, onDelete } = props;
  const { label } = SIGNING_FIELDS[field.type];
  const drag = useRef<{ x: number; y: number; changed: typeof movedBy } | null>(null);
  /** Set during a drag, so that only this box is drawn again. */
  const [dragged, setDragged] = useState<Box | null>(null);
  const { x, y, w, h } = dragged ?? field;

  function startDrag(event: PointerEvent<HTMLElement>) {
    if (event.button !== 0) return;
    const isHandle = (event.target as Element).hasAttribute("data-handle");
    event.currentTarget.setPointerCapture(event.pointerId);
    drag.current = {
      x: event.clientX,
      y: event.clientY,
      changed: isHandle ? sizedBy : movedBy,
    };
    onSelect();
  }
  function continueDrag({ currentTarget, clientX, clientY }: PointerEvent<HTMLElement>) {
    if (!drag.current) return;
    const page = pageOf(currentTarget);
    const right = (clientX - drag.current.x) / page.width;
    const down = (clientY - drag.current.y) / page.height;
    setDragged(drag.current.changed(field, right, down));
  }
  function endDrag(isDone: boolean) {
    drag.current = null;
    if (isDone && dragged) onChange(dragged);
    setDragged(null);
  }
  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    const [right, down] = ARROWS[event.key] ?? [];
    if (event.key === "Delete" || event.key === "Backspace") onDelete();
    else if (right === undefined || down === undefined) return;
    else {
      const page = pageOf(event.currentTarget);
      const changed = event.shiftKey ? sizedBy : movedBy;
      onChange(changed(field, right / page.width, down / page.height));
    }
    event.preventDefault();
  }

  return (
    <button
      type="button"
      data-field={field.id}
      ref={takesFocus ? (box) => box?.focus({ preventScroll: true }) : undefined}
      title={`${label} — ${who}`}
      aria-label={`${field.label || label}, ${who}, page ${field.page + 1}`}
      aria-pressed={isSelected}
      onFocus={onSelect}
      onKeyDown={onKeyDown}
      onPointerDown={startDrag}
      onPointerMove={continueDrag}
      onPointerUp={() => endDrag(true)}
      onPointerCancel={() => endDrag(false)}
      style={
        {
          left: `${x * 100}%`,
          top: `${y * 100}%`,
          width: `${w * 100}%`,
          height: `${h * 100}%`,
          "--signer": colour,
        } as CSSProperties
      }
      className={classes(
        "absolute flex cursor-move touch-none select-none items-center rounded-[3px] border border-(--signer) bg-(--signer)/13 text-left font-medium text-[color-mix(in_srgb,var(--signer)_var(--tag-mix),var(--tag-toward))] outline-offset-1",
        isSelected && "z-10 outline-2 outline-ink",
      )}
    >
      {field.type !== "checkbox" && (
        <span className="min-w-0 truncate px-1.5 text-[clamp(8px,1.6cqw,12px)]">
          {field.label || label}
        </span>
      )}
      {isSelected && (
        <span
          data-handle
          className="absolute -right-1.5 -bottom-1.5 size-2.5 cursor-nwse-resize border border-white bg-ink before:absolute before:-inset-1.5"
        />
      )}
    </button>
  );
}

function pageOf(box: Element): DOMRect {
  const page = box.closest("[data-page]") ?? box;
  return page.getBoundingClientRect();
}
