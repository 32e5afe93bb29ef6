import { toast } from "sonner";
import { cleanErrorMessage } from "../ui/error-text.ts";

/** Returns true if the message may have been sent anyway. Then the user mustn't be offered to send it again. */
export function showSendError(failure: unknown): boolean {
  const reason = cleanErrorMessage(failure, "");
  const isMaybeSent = Object(failure).code === "MAYBE_SENT";
  const text = isMaybeSent ? reason : `Not sent: ${reason}`;
  toast.error(reason ? text : "Failed to send.");
  return isMaybeSent;
}
