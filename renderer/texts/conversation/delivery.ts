/** How far a text has come, as its bubble tells. */
import type { SmsMessage } from "../../../domain/api/texts.ts";
import { formatDateText } from "../../ui/dates.ts";

/** Filled means that it has left this computer. */
export type BubbleLook = "theirs" | "gone" | "waiting" | "failed" | "local";

export interface Delivery {
  look: BubbleLook;
  /** Under the bubble. */
  line: string;
  /** More about what went wrong. */
  reason?: string;
  /** Its time has passed, and it waits for the user. */
  isLate?: boolean;
}

type Told = Pick<
  SmsMessage,
  | "direction"
  | "status"
  | "twilio_sid"
  | "sent_at"
  | "scheduled_send_at"
  | "error_code"
  | "error_message"
  | "problem_code"
>;

const FAILED = ["failed", "undelivered", "canceled"];
const WORDS: Record<string, string> = { delivered: "Delivered", sent: "Sent" };

export function deliveryOf(text: Told): Delivery {
  const { direction, status, scheduled_send_at: due } = text;
  const time = formatDateText(text.sent_at, "h:mm a");
  if (direction === "inbound") return { look: "theirs", line: time };
  if (FAILED.includes(status ?? "")) {
    const fate = text.problem_code === "MAYBE_SENT" ? "May not have been sent" : "Not delivered";
    return { look: "failed", line: `${fate} · ${time}`, reason: reasonOf(text) };
  }
  if (status === "scheduled") {
    const dueTime = formatDateText(due, "EEE, MMM d, h:mm a");
    const reason = text.error_message;
    return reason
      ? { look: "failed", line: `Not sent · was due ${dueTime}`, reason, isLate: true }
      : { look: "waiting", line: `Scheduled · ${dueTime}` };
  }
  if (status === "queued" || status === "sending") {
    return { look: "waiting", line: `Sending… · ${time}` };
  }
  if (isLocalOnlyMessage(text)) return { look: "local", line: time };
  return { look: "gone", line: `${WORDS[status ?? ""] ?? "Sending…"} · ${time}` };
}

/** Stored, but never handed to the provider. */
const isLocalOnlyMessage = ({ direction, status, twilio_sid }: Told): boolean =>
  direction === "outbound" && (status === "local" || !twilio_sid);

function reasonOf({ status, error_code: code, error_message: message }: Told): string {
  if (message) return code ? `${message} (Twilio ${code})` : message;
  return code ? `Message ${status} — Twilio error ${code}` : `Message ${status}`;
}
