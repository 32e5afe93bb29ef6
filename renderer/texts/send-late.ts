/** Sends a scheduled message that wasn't sent in time. */
import { toast } from "sonner";
import { apiClient } from "../api/client.ts";
import { countOf } from "../ui/counts.ts";
import { cleanErrorMessage } from "../ui/error-text.ts";

/** `count` is the number of late messages of the same bulk send. If there are several, all of them are sent. */
export async function sendLate(id: string, count = 1): Promise<void> {
  try {
    await apiClient.sms.sendNow(id, count > 1);
    toast(`Sending ${countOf(count, "message")}.`);
  } catch (failure) {
    toast.error(cleanErrorMessage(failure, "Could not send it."));
  }
}
