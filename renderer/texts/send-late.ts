/** Sends a text whose time has passed; it waited for that. */
import { toast } from "sonner";
import { apiClient } from "../api/client.ts";
import { countOf } from "../ui/counts.ts";
import { cleanErrorMessage } from "../ui/error-text.ts";

/** `count` says how many of one bulk send go along. */
export async function sendLate(id: string, count = 1): Promise<void> {
  try {
    await apiClient.sms.sendNow(id, count > 1);
    toast(`Sending ${countOf(count, "message")}.`);
  } catch (failure) {
    toast.error(cleanErrorMessage(failure, "Could not send it."));
  }
}
