import type { SmsMessage } from "../../../domain/api/texts.ts";
import { formatDateText } from "../../ui/dates.ts";

/** The bubble of a sent message is filled, that of a waiting one isn't. */
export type BubbleLook = "theirs" | "sent" | "waiting" | "failed" | "local";

export interface Delivery {
  look: BubbleLook;
  /** Shown below the bubble. */
  line: string;
  reason?: string;
  /** The message missed its time, and waits for the user to send it. */
  isLate?: boolean;
}

type StatusFields = Pick<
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
const STATUS_TEXTS: Record<string, string> = { delivered: "Delivered", sent: "Sent" };

export function deliveryOf(text: StatusFields): Delivery {
  const { direction, status, scheduled_send_at: due } = text;
  const time = formatDateText(text.sent_at, "h:mm a");
  if (direction === "inbound") return { look: "theirs", line: time };
  if (FAILED.includes(status ?? "")) {
    const outcome = text.problem_code === "MAYBE_SENT" ? "May not have been sent" : "Not delivered";
    return { look: "failed", line: `${outcome} · ${time}`, reason: reasonOf(text) };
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
  return { look: "sent", line: `${STATUS_TEXTS[status ?? ""] ?? "Sending…"} · ${time}` };
}

/** True if the message was stored, but never handed to the provider. */
const isLocalOnlyMessage = ({ direction, status, twilio_sid }: StatusFields): boolean =>
  direction === "outbound" && (status === "local" || !twilio_sid);

function reasonOf({ status, error_code: code, error_message: message }: StatusFields): string {
  if (message) return code ? `${message} (Twilio ${code})` : message;
  return code ? `Message ${status} — Twilio error ${code}` : `Message ${status}`;
}
