/** Whether the account can send texts, and from which numbers. */
import type { TwilioNumber } from "../../../domain/api/phone.ts";
import { apiClient } from "../../api/client.ts";
import { lastOfSession } from "../../api/this-session.ts";
import { useLoad } from "../../ui/use-load.ts";

/** Why no text can be sent. Null if it can, or if that isn't known yet. */
export const smsBlockReason = (numbers: readonly TwilioNumber[] | null): string | null =>
  numbers?.length === 0 ? "No phone number yet. Add one in Settings → Phone numbers." : null;

const lastNumbers = lastOfSession<TwilioNumber[]>();

/** Null while loading for the first time. */
export function usePhoneNumbers() {
  const numbers = useLoad(
    () => apiClient.twilio.numbers.list().catch(() => lastNumbers.value ?? []),
    [],
    { last: lastNumbers },
  );
  if (numbers.state !== "loaded") return null;
  // The user may have added the first number since.
  return numbers.refreshing && numbers.value.length === 0 ? null : numbers.value;
}
