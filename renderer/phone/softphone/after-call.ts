/** What the log tells of a call that has just ended. */
import { toast } from "sonner";
import type { CallStatus } from "../../../domain/api/phone/calls.ts";
import { phoneKey } from "../../../domain/phone.ts";
import { apiClient } from "../../api/client.ts";
import { usePhoneStore } from "../../stores/phone.ts";

const CHANGES_COME = 1_500;

/** Twilio closes its books a moment after the call. */
export async function readLog(): Promise<void> {
  await new Promise((later) => setTimeout(later, CHANGES_COME));
  await apiClient.voice.refreshCalls().catch(() => {});
  usePhoneStore.setState(({ callsVersion }) => ({ callsVersion: callsVersion + 1 }));
}

const UNANSWERED: Partial<Record<CallStatus, string>> = {
  busy: "The line is busy.",
  failed: "The call could not be connected.",
  "no-answer": "Nobody answered.",
};

/** Why the other side never picked up stands only in the log. */
export async function tellWhy(number: string): Promise<void> {
  await readLog();
  const [last] = await apiClient.voice.recentCalls(1).catch(() => []);
  const isThis = last?.direction === "outbound" && phoneKey(last.to_number) === phoneKey(number);
  toast((isThis && UNANSWERED[last.status]) || "The call wasn't answered.");
}
