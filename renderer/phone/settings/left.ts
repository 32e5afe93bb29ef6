import { toast } from "sonner";

/** What only the user can delete at Twilio. It stays until they have read it. */
export function tellLeft(left: string | null): void {
  if (left) toast.warning(left, { duration: Number.POSITIVE_INFINITY, closeButton: true });
}
