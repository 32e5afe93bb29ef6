/** A sheet that slides in over the right side of the window. Dialogs open above it. */
import { Dialog } from "radix-ui";
import type { ReactNode } from "react";
import { useFocusReturn } from "../../ui/focus.ts";

interface SideDrawerProps {
  /** What it shows, for screen readers. */
  label: string;
  onClose: () => void;
  children: ReactNode;
}

export function SideDrawer({ label, onClose, children }: SideDrawerProps) {
  const returnFocus = useFocusReturn();
  return (
    <Dialog.Root open onOpenChange={(open) => !open && onClose()}>
      <Dialog.Portal>
        <Dialog.Overlay className="layer-modal fixed inset-0 animate-fade bg-black/18" />
        <Dialog.Content
          aria-modal="true"
          aria-describedby={undefined}
          onCloseAutoFocus={returnFocus}
          className="layer-modal fixed inset-y-0 right-0 flex w-135 max-w-[94vw] animate-drawer flex-col bg-float shadow-dialog outline-none"
        >
          <Dialog.Title className="sr-only">{label}</Dialog.Title>
          {children}
        </Dialog.Content>
      </Dialog.Portal>
    </Dialog.Root>
  );
}
