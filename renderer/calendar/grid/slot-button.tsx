/** The empty part of a place, where something new can begin. */
import type { ComponentProps } from "react";
import { classes } from "../../ui/classes.ts";
import { dateInWords } from "../../ui/dates.ts";
import { startOfPlace } from "../places.ts";

interface SlotButtonProps extends Omit<ComponentProps<"button">, "onClick"> {
  place: string;
  onSlotClick: (time: string) => void;
}

/** The arrow keys lead on to the others. */
export const SlotButton = ({ place, onSlotClick, className, ...button }: SlotButtonProps) => (
  <button
    tabIndex={-1}
    {...button}
    type="button"
    data-slot={place}
    aria-label={`New task on ${dateInWords(startOfPlace(place), SLOT_NAME)}`}
    onClick={() => onSlotClick(startOfPlace(place).toISOString())}
    className={classes("hover:bg-quiet focus-visible:-outline-offset-2", className)}
  />
);

const SLOT_NAME = { weekday: "long", month: "long", day: "numeric", hour: "numeric" } as const;
