/** Whether this account can send a text at all, and the numbers that texts can go out from. */
import { apiClient } from "../../api/client.ts";
import { useLoad } from "../../ui/use-load.ts";

export interface SmsSendStatus {
  /** There is at least one phone number. */
  configured: boolean;
  isKnown: boolean;
}

export function useSmsSendStatus(): SmsSendStatus {
  const numbers = usePhoneNumbers();
  return { configured: (numbers ?? []).length > 0, isKnown: numbers !== null };
}

/** Why nothing can be sent; null as long as that isn't known. */
export const smsBlockReason = ({ configured, isKnown }: SmsSendStatus): string | null =>
  isKnown && !configured ? "No phone number yet. Add one in Settings → Phone numbers." : null;

/** Null while they load; none when they can't be had. */
export function usePhoneNumbers() {
  const numbers = useLoad(() => apiClient.twilio.numbers.list().catch(() => []), []);
  return numbers.state === "loaded" ? numbers.value : null;
}
