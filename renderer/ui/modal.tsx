/** A dialog over a dimmed page. Radix lets only the topmost dialog or menu have the focus and close on Escape. */
import { X } from "lucide-react";
import { Dialog } from "radix-ui";
import type { PointerEvent, ReactNode } from "react";
import { classes } from "./classes.ts";
import { focusFirst, useFocusReturn } from "./focus.ts";
import { IconTile, type IconType } from "./icon.tsx";

const MODAL_WIDTHS = { confirm: 440, form: 540, wide: 720 };

export interface ModalProps {
  open: boolean;
  onClose: () => void;
  title: ReactNode;
  /** For screen readers, if it differs from the title. */
  name?: string;
  subtitle?: ReactNode;
  icon?: IconType;
  tone?: "accent" | "danger";
  size?: keyof typeof MODAL_WIDTHS;
  /** Overrides the size's width. */
  maxWidth?: number;
  dismissable?: boolean;
  dismissOnClickOutside?: boolean;
  footer?: ReactNode;
  /** Muted words or a Delete link at the left of the footer. */
  footerStart?: ReactNode;
  /** In a narrow window, this button and "Cancel" move to the header, in place of the footer. */
  sheetPrimary?: ReactNode;
  /** Stays while the content scrolls. */
  band?: ReactNode;
  children?: ReactNode;
}

export function Modal(props: ModalProps) {
  const close = (open: boolean) => {
    if (!open) props.onClose();
  };
  return (
    <Dialog.Root open={props.open} onOpenChange={close}>
      <Dialog.Portal>
        <Dialog.Overlay className="layer-modal fixed inset-0 animate-fade bg-black/38" />
        <ModalPanel {...props} />
      </Dialog.Portal>
    </Dialog.Root>
  );
}

function ModalPanel(props: ModalProps) {
  const { dismissable = true, dismissOnClickOutside = false } = props;
  const { footer, footerStart, sheetPrimary, size = "form", maxWidth } = props;
  const returnFocus = useFocusReturn();
  return (
    <Dialog.Content
      aria-modal="true"
      aria-describedby={undefined}
      {...(props.name && { "aria-label": props.name, "aria-labelledby": undefined })}
      style={{ maxWidth: maxWidth ?? MODAL_WIDTHS[size] }}
      className="layer-modal fixed inset-0 m-auto flex h-fit max-h-[min(720px,100dvh-48px)] w-full animate-dialog flex-col overflow-hidden rounded-lg bg-float shadow-dialog outline-none max-md:h-full max-md:max-h-none max-md:max-w-none! max-md:rounded-none"
      onOpenAutoFocus={(event) => {
        event.preventDefault();
        focusFirst(event.currentTarget as HTMLElement);
      }}
      onCloseAutoFocus={returnFocus}
      onPointerDownCapture={holdTop}
      onEscapeKeyDown={(event) => {
        if (!dismissable) event.preventDefault();
      }}
      onInteractOutside={(event) => {
        if (!dismissable || !dismissOnClickOutside) event.preventDefault();
      }}
    >
      <ModalHeader {...props} dismissable={dismissable} />
      {props.band && <div className="shrink-0 px-5 pt-1 pb-3">{props.band}</div>}
      <div className="min-h-0 flex-1 overflow-y-auto px-5 pt-1 pb-5">{props.children}</div>
      {(footer || footerStart) && (
        <div
          data-dialog-footer
          className={classes(
            "flex shrink-0 items-center gap-2 border-line border-t px-5 py-3",
            sheetPrimary && !footerStart && "max-md:hidden",
          )}
        >
          <div className="min-w-0 flex-1 text-muted text-small">{footerStart}</div>
          <div className={classes("flex items-center gap-2", sheetPrimary && "max-md:hidden")}>
            {footer}
          </div>
        </div>
      )}
    </Dialog.Content>
  );
}

const CHOICE = '[role="radio"], [aria-pressed], label, select';

/**
 * Keeps the top in place after a click on a choice: if that adds fields, a centred dialog would move away from the
 * mouse.
 */
function holdTop({ currentTarget: panel, target }: PointerEvent<HTMLElement>): void {
  // The measured position would be wrong while the dialog is still opening.
  const top = Number.parseFloat(getComputedStyle(panel).marginTop);
  // It fills a narrow window.
  if (top <= 0 || !(target as Element).closest(CHOICE)) return;
  panel.style.marginTop = `${top}px`;
  panel.style.maxHeight = `min(720px, 100dvh - ${top + 24}px)`;
}

function ModalHeader(props: ModalProps & { dismissable: boolean }) {
  const { title, subtitle, icon, tone, sheetPrimary, dismissable, onClose } = props;
  return (
    <div className="flex min-h-13 shrink-0 items-center gap-3 py-4 pr-4 pl-5">
      {sheetPrimary && (
        <button
          type="button"
          disabled={!dismissable}
          onClick={onClose}
          className="font-medium text-second disabled:opacity-40 md:hidden"
        >
          Cancel
        </button>
      )}
      {icon && (
        <IconTile
          icon={icon}
          size={32}
          colour={tone === "danger" ? "danger" : "neutral"}
          className="max-md:hidden"
        />
      )}
      <div className="min-w-0 flex-1">
        <Dialog.Title className="truncate text-heading">{title}</Dialog.Title>
        {subtitle && <div className="truncate text-body text-second">{subtitle}</div>}
      </div>
      {sheetPrimary && <div className="mr-1 md:hidden">{sheetPrimary}</div>}
      <DialogCloseButton
        onClose={onClose}
        dismissable={dismissable}
        className={classes(sheetPrimary && "max-md:hidden")}
      />
    </div>
  );
}

interface DialogCloseButtonProps {
  onClose: () => void;
  dismissable?: boolean;
  className?: string;
}

export function DialogCloseButton(props: DialogCloseButtonProps) {
  const { onClose, dismissable = true, className } = props;
  return (
    <button
      type="button"
      aria-label="Close"
      disabled={!dismissable}
      onClick={onClose}
      className={classes(
        "flex size-8 shrink-0 items-center justify-center rounded-md text-muted transition-colors not-disabled:hover:bg-fill not-disabled:hover:text-ink disabled:opacity-40",
        className,
      )}
    >
      <X size={16} />
    </button>
  );
}

/** While a dialog is open, the page's own shortcuts must do nothing. */
export const isDialogOpen = () =>
  document.querySelector('[aria-modal="true"][data-state="open"]') !== null;
