import { toast } from "sonner";
import { apiClient } from "../../api/client.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";

/** Returns whether the mailboxes were checked. */
export async function checkMailNow(mailbox: string): Promise<boolean> {
  try {
    const { inserted, errors, needs_password } = await apiClient.email.syncNow(mailbox || null);
    const [failed] = errors;
    if (failed) toast.error(`Sync failed for ${failed.email}: ${failed.message}`);
    else if (needs_password.length > 0 && inserted === 0) {
      const locked = needs_password.join(", ");
      toast.error(`Re-enter your mailbox password so Halvery can sync ${locked}.`);
    } else toast(inserted > 0 ? `Synced · ${inserted} new` : "Up to date.");
    return true;
  } catch (failure) {
    toast.error(`Sync failed: ${cleanErrorMessage(failure, "the server did not answer.")}`);
    return false;
  }
}
