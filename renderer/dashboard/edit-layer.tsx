/** Covers a card in edit mode, so that a click moves the card and doesn't open anything in it. */
import { X } from "lucide-react";
import { type KeyboardEvent, useId } from "react";
import { DASHBOARD_WIDGETS, isWidgetKey } from "../stores/dashboard-widgets.ts";
import { type DashboardLayout, editButtonId } from "./layout.ts";
import { moveCard, resizeCard } from "./move-cards.ts";

const STEPS: Partial<Record<string, [right: number, down: number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};

interface EditLayerProps {
  widgetKey: string;
  layout: DashboardLayout;
  onChange: (layout: DashboardLayout) => void;
  onRemove: (key: string) => void;
}

export function EditLayer({ widgetKey, layout, onChange, onRemove }: EditLayerProps) {
  const hint = useId();
  const name = isWidgetKey(widgetKey) ? DASHBOARD_WIDGETS[widgetKey].label : widgetKey;

  function arrange(event: KeyboardEvent<HTMLElement>) {
    const step = STEPS[event.key];
    if (!step) return;
    event.preventDefault();
    const card = event.currentTarget;
    const applyStep = event.shiftKey ? resizeCard : moveCard;
    onChange(applyStep(layout, widgetKey, step));
    requestAnimationFrame(() => card.scrollIntoView({ block: "nearest" }));
  }

  return (
    <>
      <button
        type="button"
        id={editButtonId(widgetKey)}
        aria-label={`Arrange ${name}`}
        aria-describedby={hint}
        onKeyDown={arrange}
        className="group absolute inset-0 cursor-grab rounded-lg active:cursor-grabbing"
      >
        <span
          id={hint}
          className="invisible absolute inset-x-0 bottom-3 mx-auto w-fit max-w-full rounded-md bg-ink px-2 py-1 text-sheet text-small group-focus-visible:visible"
        >
          Arrow keys move, with Shift they resize
        </span>
      </button>
      <button
        type="button"
        aria-label={`Remove ${name}`}
        title={`Remove ${name}`}
        onClick={(event) => {
          focusNeighbour(event.currentTarget);
          onRemove(widgetKey);
        }}
        className="hv-no-drag absolute -top-2.5 -right-2.5 flex size-6 items-center justify-center rounded-full border border-edge bg-float text-second transition-colors hover:border-edge-strong hover:text-ink"
      >
        <X size={13} />
      </button>
    </>
  );
}

/** Focuses the remove button of the next card, or of the previous one, so that the user can remove several cards. */
function focusNeighbour(button: HTMLElement): void {
  const card = button.closest(".react-grid-item");
  const next = card?.nextElementSibling ?? card?.previousElementSibling;
  next?.querySelector<HTMLElement>("button.hv-no-drag")?.focus();
}
