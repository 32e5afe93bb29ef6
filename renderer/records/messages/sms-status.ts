/** Whether this account can send a text at all, and from which number it goes out when none is chosen. */
import { apiClient } from "../../api/client.ts";
import { useLoad } from "../../ui/use-load.ts";

export interface SmsSendStatus {
  /** There is at least one phone number. */
  configured: boolean;
  /** The first of them, in the user's order. */
  fromNumber: string | null;
}

export const EMPTY_SMS_SEND_STATUS: SmsSendStatus = { configured: false, fromNumber: null };

export interface SmsBlockReason {
  kind: "no-number";
  reason: string;
}

export function useSmsSendStatus(): SmsSendStatus & { isKnown: boolean } {
  const numbers = usePhoneNumbers();
  const first = numbers?.[0];
  return {
    configured: first !== undefined,
    fromNumber: first?.phone_number ?? null,
    isKnown: numbers !== null,
  };
}

export const smsBlockReason = ({ configured }: SmsSendStatus): SmsBlockReason | null =>
  configured
    ? null
    : {
        kind: "no-number",
        reason: "No phone number yet. Add one in Settings → Phone numbers.",
      };

/** Null while they load; none when they can't be had. */
export function usePhoneNumbers() {
  const numbers = useLoad(() => apiClient.twilio.numbers.list().catch(() => []), []);
  return numbers.state === "there" ? numbers.value : null;
}
