/** Why a text hasn't gone out. */
import { toast } from "sonner";
import { cleanErrorMessage } from "../ui/error-text.ts";

/** Answers whether it may have gone out all the same: then it must not be offered for sending again. */
export function tellNotSent(failure: unknown): boolean {
  const reason = cleanErrorMessage(failure, "");
  const isMaybeSent = Object(failure).code === "MAYBE_SENT";
  const words = isMaybeSent ? reason : `Not sent: ${reason}`;
  toast.error(reason ? words : "Failed to send.");
  return isMaybeSent;
}
