/** A link that opens in the user's browser. */
import type { ComponentProps } from "react";
import { classes } from "./classes.ts";

export const ExternalLink = ({ className, ...link }: ComponentProps<"a">) => (
  <a
    target="_blank"
    rel="noopener noreferrer"
    {...link}
    className={classes("rounded-sm font-medium underline-offset-2 hover:underline", className)}
  />
);
