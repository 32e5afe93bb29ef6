/** Whether the account can send texts, and from which numbers. */
import { apiClient } from "../../api/client.ts";
import { useLoad } from "../../ui/use-load.ts";

export interface SmsSendStatus {
  configured: boolean;
  isKnown: boolean;
}

export function useSmsSendStatus(): SmsSendStatus {
  const numbers = usePhoneNumbers();
  return { configured: (numbers ?? []).length > 0, isKnown: numbers !== null };
}

/** Why no text can be sent. Null if it can, or if that isn't known yet. */
export const smsBlockReason = ({ configured, isKnown }: SmsSendStatus): string | null =>
  isKnown && !configured ? "No phone number yet. Add one in Settings → Phone numbers." : null;

/** Null while loading, and empty after an error. */
export function usePhoneNumbers() {
  const numbers = useLoad(() => apiClient.twilio.numbers.list().catch(() => []), []);
  return numbers.state === "loaded" ? numbers.value : null;
}
