/** A small square of the chosen colour. A click opens the system's colour picker. */
import type { ComponentProps } from "react";
import { classes } from "./classes.ts";

interface ColourSwatchProps extends Omit<ComponentProps<"input">, "type" | "onChange"> {
  /** # and six digits. */
  value: string;
  onChange: (colour: string) => void;
}

export const ColourSwatch = ({ onChange, className, ...input }: ColourSwatchProps) => (
  <input
    {...input}
    type="color"
    onChange={({ target }) => onChange(target.value.toUpperCase())}
    className={classes(
      "size-5 shrink-0 cursor-pointer appearance-none rounded-sm border border-edge bg-transparent p-0 disabled:cursor-not-allowed [&::-webkit-color-swatch-wrapper]:p-0 [&::-webkit-color-swatch]:rounded-[3px] [&::-webkit-color-swatch]:border-0",
      className,
    )}
  />
);
