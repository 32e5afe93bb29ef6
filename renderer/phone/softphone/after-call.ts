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

const ASKED_EVERY = 3_000;
/** It rings half a minute. */
const MOST_LOOKS = 15;

/** Whoever was handed on may have reached nobody. */
export async function tellTransfer(id: string, to: string): Promise<void> {
  for (let looks = 0; looks < MOST_LOOKS; looks++) {
    await new Promise((later) => setTimeout(later, ASKED_EVERY));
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

/** Why the other side never picked up stands only in the log. */
export async function tellWhy(number: string): Promise<void> {
  await readLog();
  const [last] = await apiClient.voice.recentCalls(1).catch(() => []);
  const isThis = last?.direction === "outbound" && phoneKey(last.to_number) === phoneKey(number);
  toast((isThis && UNANSWERED[last.status]) || "The call wasn't answered.");
}
