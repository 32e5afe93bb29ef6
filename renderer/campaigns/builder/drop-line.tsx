/** Shows where the dragged block would be dropped. */
import { classes } from "../../ui/classes.ts";

export const DropLine = ({ atEnd }: { atEnd?: boolean }) => (
  <span
    data-drop-line
    className={classes(
      "pointer-events-none absolute inset-x-0 z-20 h-0.5 bg-accent before:absolute before:-top-0.75 before:-left-1 before:size-2 before:rounded-full before:bg-accent after:absolute after:-top-0.75 after:-right-1 after:size-2 after:rounded-full after:bg-accent",
      atEnd ? "-bottom-px" : "-top-px",
    )}
  />
);
