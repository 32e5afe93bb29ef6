/** A drawer at the right side of the window. Dialogs open above it. */
import { Dialog } from "radix-ui";
import type { ReactNode } from "react";
import { useFocusReturn } from "../../ui/focus.ts";
import { mayLeave } from "../../ui/unsaved.ts";

interface SideDrawerProps {
  /** The title for screen readers. */
  label: string;
  onClose: () => void;
  children: ReactNode;
}

export function SideDrawer({ label, onClose, children }: SideDrawerProps) {
  const returnFocus = useFocusReturn();
  return (
    <Dialog.Root open onOpenChange={async (open) => !open && (await mayLeave()) && onClose()}>
      <Dialog.Portal>
        <Dialog.Overlay className="layer-modal fixed inset-0 animate-fade bg-black/18" />
        <Dialog.Content
          data-drawer
          aria-modal="true"
          aria-describedby={undefined}
          onCloseAutoFocus={returnFocus}
          onEscapeKeyDown={onEscape}
          className="layer-modal fixed inset-y-0 right-0 flex w-135 max-w-[94vw] animate-drawer flex-col bg-float shadow-dialog outline-none"
        >
          <Dialog.Title className="sr-only">{label}</Dialog.Title>
          {children}
        </Dialog.Content>
      </Dialog.Portal>
    </Dialog.Root>
  );
}

function onEscape(event: KeyboardEvent) {
  const field = event.target as HTMLElement;
  if (field.closest("[data-own-escape]")) event.preventDefault();
  // Leaving the field saves its text, as a click outside does.
  else field.blur();
}
