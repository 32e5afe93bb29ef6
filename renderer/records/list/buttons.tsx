/** Buttons in the header and in the selection bar of lists. */
import type { ComponentProps, ReactNode } from "react";
import { buttonClass, PrimaryButton } from "../../ui/button.tsx";
import { classes } from "../../ui/classes.ts";
import type { IconType } from "../../ui/icon.tsx";

interface ListButtonProps extends ComponentProps<"button"> {
  icon?: IconType;
}

export const ListPrimaryAction = (props: ListButtonProps) => (
  <PrimaryButton type="button" {...props} />
);

interface ToolbarButtonProps extends ListButtonProps {
  /** The button's panel is open, or its filter is on. */
  active?: boolean;
  count?: ReactNode;
}

/** A narrow window shows only the icon and the count. */
export function ToolbarButton(props: ToolbarButtonProps) {
  const { icon: Icon, active, count, className, children, ...button } = props;
  return (
    <button
      type="button"
      {...button}
      className={classes(buttonClass(active ? "active" : "default"), className)}
    >
      {Icon && <Icon size={14} className={active ? undefined : "text-second"} />}
      <span className={classes(Icon && "max-xl:sr-only")}>{children}</span>
      {count && (
        <span className={classes("font-normal text-small", !active && "text-muted")}>{count}</span>
      )}
    </button>
  );
}

interface ListSecondaryActionProps extends ListButtonProps {
  danger?: boolean;
}

export function ListSecondaryAction(props: ListSecondaryActionProps) {
  const { icon: Icon, danger, className, children, ...button } = props;
  return (
    <button
      type="button"
      {...button}
      className={classes(buttonClass(danger ? "delete" : "default", "sm"), className)}
    >
      {Icon && <Icon size={14} />}
      {children}
    </button>
  );
}
