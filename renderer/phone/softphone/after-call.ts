/** Finds out from Twilio's log how a call has ended. */
import { toast } from "sonner";
import type { CallStatus } from "../../../domain/api/phone/calls.ts";
import { phoneKey } from "../../../domain/phone.ts";
import { apiClient } from "../../api/client.ts";
import { usePhoneStore } from "../../stores/phone.ts";

const LOG_DELAY_MS = 1_500;

/** Waits a moment first, because Twilio updates its log only after the call. */
export async function refreshCallLog(): Promise<void> {
  await new Promise((later) => setTimeout(later, LOG_DELAY_MS));
  await apiClient.voice.refreshCalls().catch(() => {});
  usePhoneStore.setState(({ callsVersion }) => ({ callsVersion: callsVersion + 1 }));
}

const POLL_MS = 3_000;
/** The phone rings for half a minute. */
const MAX_POLLS = 15;

/** Warns the user if nobody answers the transferred call. */
export async function warnIfUnanswered(id: string, to: string): Promise<void> {
  for (let polls = 0; polls < MAX_POLLS; polls++) {
    await new Promise((later) => setTimeout(later, POLL_MS));
    const state = await apiClient.voice.transferState(id).catch(() => "ringing");
    if (state === "answered") return;
    if (state !== "unanswered") continue;
    toast.warning(`Nobody answered at ${to}. Your caller was asked to call again later.`, {
      duration: 20_000,
    });
    return;
  }
}

const UNANSWERED: Partial<Record<CallStatus, string>> = {
  busy: "The line is busy.",
  failed: "The call could not be connected.",
  "no-answer": "Nobody answered.",
};

/** Only the log has the reason. */
export async function explainUnansweredCall(number: string): Promise<void> {
  await refreshCallLog();
  const [last] = await apiClient.voice.recentCalls(1).catch(() => []);
  const isSameCall =
    last?.direction === "outbound" && phoneKey(last.to_number) === phoneKey(number);
  toast((isSameCall && UNANSWERED[last.status]) || "The call wasn't answered.");
}
