/** Short notices at the bottom right, some with "Undo". */
import { type CSSProperties, useEffect } from "react";
import { Toaster, toast } from "sonner";
import { UNDO_SHOWN_MS } from "../../domain/durations.ts";
import { MAYBE_SAVED } from "../../domain/errors.ts";
import { cleanErrorMessage } from "./error-text.ts";

const LOOK: CSSProperties = {
  // Notices stay clickable while a dialog disables the page.
  pointerEvents: "auto",
  background: "var(--ink)",
  color: "var(--sheet)",
  border: "none",
  borderRadius: "var(--r)",
  boxShadow: "var(--shadow-float)",
  fontSize: 13,
};

// Errors take longer to read than good news, and long ones longer still.
const showError = toast.error;
toast.error = (message, { description, ...options } = {}) => {
  // "Failed to create deal." would be wrong if the deal may have been created.
  const mayBeDone = `${message} ${description}`.includes(MAYBE_SAVED);
  const [text, why] = mayBeDone ? [MAYBE_SAVED] : [message, description];
  const duration = Math.max(7_000, 120 * String(text).length);
  return showError(text, { duration, description: why, ...options });
};

/** When a form is submitted again, an old error would look like the new result. */
function forgetErrors() {
  for (const notice of toast.getToasts()) {
    if ("type" in notice && notice.type === "error") toast.dismiss(notice.id);
  }
}

export function ToastArea() {
  useEffect(() => {
    // Before the form's own handler, which may show a new error.
    document.addEventListener("submit", forgetErrors, true);
    return () => document.removeEventListener("submit", forgetErrors, true);
  }, []);
  return (
    <Toaster
      position="bottom-right"
      duration={2400}
      // Moves notices away from what else is in that corner: buttons of drawers, forms and dialogs, the text composer,
      // the phone.
      className="layer-toast! font-sans! sm:[body:has([data-phone])_&]:right-85! [body:has([data-composer])_&]:bottom-42! [body:has([data-drawer],[data-footer])_&]:bottom-18! sm:[body:has([data-dialog-footer])_&]:right-auto! sm:[body:has([data-dialog-footer])_&]:left-6!"
      toastOptions={{
        style: LOOK,
        classNames: {
          toast: "hv-unasked",
          description: "text-inherit! opacity-80",
          actionButton:
            "h-7! rounded-sm! bg-sheet/15! px-2.5! font-medium! text-[13px]! text-inherit! hover:bg-sheet/25!",
        },
      }}
    />
  );
}

/** Says what the user still has to do elsewhere, such as at a provider. Stays until closed. */
export function toastFollowUp(task: string | null): void {
  if (task) toast.warning(task, { duration: Number.POSITIVE_INFINITY, closeButton: true });
}

const SHOW_AFTER_MS = 500;

/** Shows the notice only if the work takes longer than a moment. */
export async function toastWhile<T>(message: string, work: Promise<T>): Promise<T> {
  let notice: string | number | undefined;
  const timer = setTimeout(() => {
    notice = toast.loading(message);
  }, SHOW_AFTER_MS);
  try {
    return await work;
  } finally {
    clearTimeout(timer);
    if (notice !== undefined) toast.dismiss(notice);
  }
}

export const RESTORE_HINT = "You can restore it from Settings → Recently deleted for 30 days.";

export function showUndoToast(
  message: string,
  restore: () => Promise<unknown>,
  after?: () => void,
  show: typeof toast.success = toast,
): void {
  const undo = async () => {
    try {
      await toastWhile("Restoring…", restore());
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not restore"));
      return;
    }
    toast("Restored.");
    after?.();
  };
  show(message, { duration: UNDO_SHOWN_MS, action: { label: "Undo", onClick: undo } });
}
