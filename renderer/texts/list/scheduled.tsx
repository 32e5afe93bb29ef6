import { useState } from "react";
import { toast } from "sonner";
import type { ScheduledSms, SmsThread } from "../../../bridge/contract/texts.ts";
import { apiClient } from "../../api/client.ts";
import { Button, SecondaryButton } from "../../ui/button.tsx";
import { confirmWithChoice } from "../../ui/confirm.ts";
import { countOf } from "../../ui/counts.ts";
import { formatDateText, relativeTimeText } from "../../ui/dates.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { formatPhone } from "../../ui/phone.ts";
import { sendLate } from "../send-late.ts";
import { threadName } from "../thread-name.ts";

interface ScheduledListProps {
  texts: readonly ScheduledSms[];
  /** All conversations, to show the names of the recipients. */
  threads: readonly SmsThread[];
  onChanged: () => void;
}

export function ScheduledList({ texts, threads, onChanged }: ScheduledListProps) {
  const [busy, setBusy] = useState<string | null>(null);
  const names = new Map(threads.map((thread) => [thread.thread_key, threadName(thread)]));
  async function cancel({ id, created_at }: ScheduledSms) {
    // All messages of a bulk send have the same `created_at`.
    const all = texts.filter((text) => text.created_at === created_at).length;
    const { ok, checked } = await confirmWithChoice({
      title: "Cancel this scheduled message?",
      body: "This can't be undone.",
      confirmLabel: "Cancel message",
      cancelLabel: "Keep it",
      danger: true,
      choice: {
        label: `Cancel all ${all.toLocaleString()} messages of this bulk send`,
        load: async () => ({ show: all > 1 }),
      },
    });
    if (!ok) return;
    setBusy(id);
    try {
      const { gone } = await apiClient.sms.cancelScheduled(id, checked);
      const done = gone
        ? `The rest was cancelled. ${countOf(gone, "message")} had gone out already.`
        : `${all.toLocaleString()} messages cancelled.`;
      toast(checked ? done : "Scheduled message cancelled.");
      onChanged();
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Cancel failed"));
    } finally {
      setBusy(null);
    }
  }
  async function sendNow({ id, created_at }: ScheduledSms) {
    setBusy(`sending ${id}`);
    const late = texts.filter((text) => text.error_message && text.created_at === created_at);
    await sendLate(id, late.length);
    setBusy(null);
    onChanged();
  }
  if (texts.length === 0) {
    return (
      <p className="border-line border-t pr-4 pl-(--content-inset) py-3 text-muted text-small max-lg:pl-4">
        Nothing scheduled. Use the Clock toggle in New Message to pick a future send-time.
      </p>
    );
  }
  return (
    <ul className="min-h-0 flex-1 overflow-y-auto border-line border-t">
      {texts.map((text) => {
        const { id, thread_key, to_number, body, scheduled_send_at: due } = text;
        const isBusy = busy?.endsWith(id);
        const dueTime = due && formatDateText(due, "EEE, MMM d, h:mm a");
        return (
          <li
            key={id}
            className="flex items-center gap-3 border-line border-b py-3 pr-4 pl-(--content-inset) max-lg:pl-4"
          >
            <div className="min-w-0 flex-1">
              <div className="flex items-baseline gap-3">
                <span
                  title={formatPhone(to_number)}
                  className="min-w-0 flex-1 truncate font-medium"
                >
                  {names.get(thread_key) ?? formatPhone(to_number)}
                </span>
                <span className="text-muted text-small">{relativeTimeText(due)}</span>
              </div>
              <p className="truncate">{body}</p>
              {text.error_message ? (
                <p
                  title={`Due ${dueTime}. ${text.error_message}`}
                  className="truncate text-danger text-small"
                >
                  Not sent in time
                </p>
              ) : (
                <p className="text-muted text-small">{dueTime ?? "Goes out in its turn"}</p>
              )}
            </div>
            <div className="flex flex-col gap-1.5">
              {text.error_message && (
                <SecondaryButton size="sm" disabled={isBusy} onClick={() => sendNow(text)}>
                  Send now
                </SecondaryButton>
              )}
              <Button size="sm" disabled={isBusy} onClick={() => cancel(text)}>
                {busy === id ? "Cancelling…" : "Cancel"}
              </Button>
            </div>
          </li>
        );
      })}
    </ul>
  );
}
