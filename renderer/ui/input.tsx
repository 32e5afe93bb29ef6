import { Search } from "lucide-react";
import type { ComponentProps } from "react";
import { classes } from "./classes.ts";
import { useDecimal } from "./decimal.ts";

/** Also for other elements that behave like a field, such as a chosen company. */
export const FIELD_CLASS =
  "w-full min-w-0 rounded-md border border-edge bg-sheet px-2.5 text-body text-ink outline-none transition-colors max-md:text-[15px] not-disabled:hover:border-edge-strong focus:border-ink! focus:shadow-focus focus-within:border-ink! focus-within:shadow-focus disabled:cursor-not-allowed disabled:bg-quiet disabled:text-muted aria-invalid:border-danger!";

const ONE_LINE = "h-8.5 text-ellipsis max-md:h-11.5";

export function TextInput({ className, ...input }: ComponentProps<"input">) {
  const field = useDecimal(input);
  return <input type="text" {...field} className={classes(FIELD_CLASS, ONE_LINE, className)} />;
}

/** Turns off every kind of correction, for fields that take keys and codes. */
export const AS_TYPED = {
  spellCheck: false,
  autoCapitalize: "off",
  autoCorrect: "off",
  autoComplete: "off",
};

export function TextArea({ className, ...area }: ComponentProps<"textarea">) {
  return (
    <textarea
      {...area}
      className={classes(FIELD_CLASS, "min-h-18 resize-y py-1.75 leading-5", className)}
    />
  );
}

export function SelectInput({ className, ...select }: ComponentProps<"select">) {
  return <select {...select} className={classes("hv-select", FIELD_CLASS, ONE_LINE, className)} />;
}

/**
 * For documents that are edited in place. It looks like plain text until it has the mouse or the focus. Its box is
 * wider than the column, so that the text stays aligned.
 */
export function RestingInput({ className, ...input }: ComponentProps<"input">) {
  const field = useDecimal(input);
  return (
    <input
      type="text"
      {...field}
      className={classes(
        "-mx-2.75 h-8.5 w-[calc(100%+22px)] min-w-0 text-ellipsis rounded-md border border-transparent bg-transparent px-2.5 outline-none transition-colors not-disabled:hover:border-edge not-disabled:focus:border-ink focus:bg-sheet focus:shadow-focus aria-invalid:border-danger!",
        className,
      )}
    />
  );
}

/** `className` applies to field and icon together. */
export function SearchInput({ className, ...input }: ComponentProps<"input">) {
  return (
    <span className={classes("relative block", className)}>
      <Search
        size={14}
        className="pointer-events-none absolute inset-y-0 left-2.75 my-auto text-second"
      />
      <TextInput type="search" {...input} className="pl-8" />
    </span>
  );
}
