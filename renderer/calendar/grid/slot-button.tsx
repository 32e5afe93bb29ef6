/** The empty part of a slot. A click creates an entry there. */
import type { ComponentProps } from "react";
import { classes } from "../../ui/classes.ts";
import { dateInWords } from "../../ui/dates.ts";
import { startOfSlot } from "../slots.ts";

interface SlotButtonProps extends Omit<ComponentProps<"button">, "onClick"> {
  slot: string;
  onSlotClick: (time: string) => void;
}

/** Tab skips the slots by default. The arrow keys move between them. */
export const SlotButton = ({ slot, onSlotClick, className, ...button }: SlotButtonProps) => (
  <button
    tabIndex={-1}
    {...button}
    type="button"
    data-slot-button={slot}
    aria-label={`New task on ${dateInWords(startOfSlot(slot), SLOT_NAME)}`}
    onClick={() => onSlotClick(startOfSlot(slot).toISOString())}
    className={classes("hover:bg-quiet focus-visible:-outline-offset-2", className)}
  />
);

const SLOT_NAME = { weekday: "long", month: "long", day: "numeric", hour: "numeric" } as const;
