import { Check } from "lucide-react";
import { classes } from "../../ui/classes.ts";

/** Only an icon. Put it inside a button or a label. */
export function TickIcon({ on }: { on: boolean }) {
  return (
    <span
      className={classes(
        "flex size-4.5 shrink-0 items-center justify-center rounded-full border",
        on ? "border-accent bg-accent text-on-accent" : "border-edge-strong bg-sheet",
      )}
    >
      {on && <Check size={11} />}
    </span>
  );
}
