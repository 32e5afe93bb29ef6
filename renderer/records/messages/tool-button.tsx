/** A plain button below the field of a message. */
import type { ComponentProps } from "react";
import { classes } from "../../ui/classes.ts";
import type { IconType } from "../../ui/icon.tsx";

interface ToolButtonProps extends ComponentProps<"button"> {
  icon?: IconType;
}

export function ToolButton({ icon: Icon, className, children, ...button }: ToolButtonProps) {
  return (
    <button
      type="button"
      {...button}
      className={classes(
        "inline-flex h-7 shrink-0 items-center gap-2 rounded-md px-2 font-medium text-body text-second transition-colors not-disabled:hover:bg-fill not-disabled:hover:text-ink disabled:opacity-40 data-[state=open]:bg-fill data-[state=open]:text-ink",
        className,
      )}
    >
      {Icon && <Icon size={14} />}
      {children}
    </button>
  );
}
