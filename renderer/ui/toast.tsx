/** Short notices at the bottom right, and the one that takes a deletion back. */
import { type CSSProperties, useEffect } from "react";
import { Toaster, toast } from "sonner";
import { MAYBE_DONE } from "../../domain/errors.ts";
import { cleanErrorMessage } from "./error-text.ts";

const LOOK: CSSProperties = {
  // A dialog switches the page behind it off; a notice must still take a press.
  pointerEvents: "auto",
  background: "var(--ink)",
  color: "var(--sheet)",
  border: "none",
  borderRadius: "var(--r)",
  boxShadow: "var(--shadow-float)",
  fontSize: 13,
};

// Why something failed takes longer to read than that it went well, the more so the more there is to do about it.
const showError = toast.error;
toast.error = (message, { description, ...options } = {}) => {
  // "Failed to create deal." would be wrong where the deal may be there.
  const mayBeDone = `${message} ${description}`.includes(MAYBE_DONE);
  const [text, why] = mayBeDone ? [MAYBE_DONE] : [message, description];
  const duration = Math.max(7_000, 120 * String(text).length);
  return showError(text, { duration, description: why, ...options });
};

/** Whoever tries again has read why it failed. Left there, the old reason would seem to be the new answer. */
function forgetErrors() {
  for (const notice of toast.getToasts()) {
    if ("type" in notice && notice.type === "error") toast.dismiss(notice.id);
  }
}

export function ToastArea() {
  useEffect(() => {
    // Before the form itself hears of it, which may refuse at once.
    document.addEventListener("submit", forgetErrors, true);
    return () => document.removeEventListener("submit", forgetErrors, true);
  }, []);
  return (
    <Toaster
      position="bottom-right"
      duration={2400}
      // Beside what stands in the same corner: the buttons of a drawer or at the foot of a form, the box in which a text is written, and the phone. A dialog's own buttons may be anywhere at the right.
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

/** What is left for the user to do elsewhere, such as at a provider. It stays until they close it. */
export function tellLeft(left: string | null): void {
  if (left) toast.warning(left, { duration: Number.POSITIVE_INFINITY, closeButton: true });
}

/** Milliseconds after which people wonder whether anything happens. */
const WONDERING = 500;

/** Says what goes on, if it takes long. */
export async function tellWhile<T>(message: string, work: Promise<T>): Promise<T> {
  let notice: string | number | undefined;
  const timer = setTimeout(() => {
    notice = toast.loading(message);
  }, WONDERING);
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
      await tellWhile("Restoring…", restore());
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not restore"));
      return;
    }
    toast("Restored.");
    after?.();
  };
  show(message, { duration: 8000, action: { label: "Undo", onClick: undo } });
}
