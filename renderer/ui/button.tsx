/** Buttons. One accent button leads each view; everything else is bordered or plain. */
import type { ComponentProps, ReactNode } from "react";
import { classes } from "./classes.ts";
import type { IconType } from "./icon.tsx";

/** "active" is for a button whose panel is open or whose filter is on. */
export type ButtonLook = "accent" | "default" | "active" | "ghost" | "danger" | "delete";
export type ButtonSize = "sm" | "md" | "lg";

type NativeButton = ComponentProps<"button">;

const LOOKS: Record<ButtonLook, string> = {
  accent:
    "border-transparent bg-accent font-semibold text-on-accent not-disabled:hover:bg-accent-hover not-disabled:active:bg-accent-press",
  default:
    "border-edge bg-sheet text-ink not-disabled:hover:border-edge-strong not-disabled:hover:bg-quiet not-disabled:active:bg-fill data-[state=open]:border-accent! data-[state=open]:text-accent-ink",
  active: "border-accent bg-sheet text-accent-ink not-disabled:hover:bg-accent-soft",
  ghost:
    "border-transparent text-second not-disabled:hover:bg-fill not-disabled:hover:text-ink not-disabled:active:bg-pressed",
  danger:
    "border-transparent bg-danger-fill font-semibold text-white not-disabled:hover:brightness-90 not-disabled:active:brightness-75",
  delete:
    "border-danger-edge bg-sheet text-danger not-disabled:hover:border-danger not-disabled:hover:bg-quiet not-disabled:active:bg-fill",
};

const SIZES: Record<ButtonSize, string> = {
  sm: "h-7 px-[9px]",
  md: "h-8.5 px-3 max-md:h-10",
  lg: "h-10.5 px-4",
};

/** The look of a button, for links and menu triggers that should look like one. */
export function buttonClass(look: ButtonLook = "default", size: ButtonSize = "md"): string {
  return classes(
    "inline-flex shrink-0 select-none items-center justify-center gap-2 whitespace-nowrap rounded-md border font-medium text-body transition-colors disabled:opacity-40",
    LOOKS[look],
    SIZES[size],
  );
}

interface PrimaryButtonProps extends NativeButton {
  icon?: IconType;
  loading?: boolean;
  loadingLabel?: string;
  /** Red, for a dialog whose answer deletes something. */
  danger?: boolean;
  size?: ButtonSize;
}

export function PrimaryButton(props: PrimaryButtonProps) {
  const { icon: Icon, loading, loadingLabel = "Saving…", danger, size, ...rest } = props;
  const { children, className, disabled, ...button } = rest;
  return (
    <button
      type="submit"
      {...button}
      disabled={disabled || loading}
      aria-busy={loading || undefined}
      className={classes(buttonClass(danger ? "danger" : "accent", size), className)}
    >
      {Icon && !loading && <Icon size={14} />}
      {loading ? loadingLabel : children}
    </button>
  );
}

interface SecondaryButtonProps extends NativeButton {
  icon?: IconType;
  /** Red, for what deletes something or ends it for good. */
  danger?: boolean;
  size?: ButtonSize;
}

export function SecondaryButton(props: SecondaryButtonProps) {
  const { icon: Icon, danger, size, className, children, ...button } = props;
  return (
    <button
      type="button"
      {...button}
      className={classes(buttonClass(danger ? "delete" : "default", size), className)}
    >
      {Icon && <Icon size={14} className={danger ? undefined : "text-second"} />}
      {children}
    </button>
  );
}

export function DangerLinkButton({ className, ...button }: NativeButton) {
  return (
    <button
      type="button"
      {...button}
      className={classes(
        "rounded-sm font-medium text-body text-danger not-disabled:hover:underline disabled:opacity-40",
        className,
      )}
    />
  );
}

export interface ButtonProps {
  children: ReactNode;
  onClick?: NativeButton["onClick"];
  variant?: "default" | "accent" | "ghost";
  icon?: IconType;
  type?: "button" | "submit";
  size?: ButtonSize;
  disabled?: boolean;
}

/** The button of settings rows and page headers. */
export function Button(props: ButtonProps) {
  const { children, variant = "default", icon: Icon, type = "button", size, ...button } = props;
  return (
    <button type={type} {...button} className={buttonClass(variant, size)}>
      {Icon && <Icon size={13} />}
      {children}
    </button>
  );
}

interface IconButtonProps extends NativeButton {
  icon: IconType;
  /** Its accessible name and tooltip. */
  label: string;
  bordered?: boolean;
  size?: 22 | 28 | 32 | 34;
}

export function IconButton(props: IconButtonProps) {
  const { icon: Icon, label, bordered, size = 32, className, ...button } = props;
  return (
    <button
      type="button"
      aria-label={label}
      title={label}
      {...button}
      style={{ width: size, height: size, ...button.style }}
      className={classes(
        "inline-flex shrink-0 items-center justify-center rounded-md border transition-colors disabled:opacity-40",
        LOOKS[bordered ? "default" : "ghost"],
        !bordered && "text-muted",
        className,
      )}
    >
      <Icon size={size >= 32 ? 16 : 13} />
    </button>
  );
}
