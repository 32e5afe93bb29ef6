/** Asking before a task goes, with its copy in Google Calendar, and telling what became of that. */
import type { OutsideCalendarName } from "../../domain/api/calendar.ts";
import type { GoogleLink, TaskDeletion } from "../../domain/api/tasks.ts";
import { apiClient } from "../api/client.ts";
import { consequencesOf } from "../records/confirm-delete.ts";
import { useAppStore } from "../stores/app.ts";
import { type ConfirmOffer, confirmWithChoice } from "../ui/confirm.ts";
import { countOf } from "../ui/counts.ts";

export const GOOGLE_REMOVE_LABEL = "Also remove it from your Google Calendar";

/** What the calendars are called that hold copies. */
const calendarsInWords = (calendars: readonly OutsideCalendarName[] = ["google"]): string =>
  calendars.length > 1
    ? "Google Calendar and Outlook"
    : calendars.includes("microsoft")
      ? "Outlook calendar"
      : "Google Calendar";

/** Offered as well where nobody knows whether there is a copy. */
export async function googleLinkInfo(id: string, series = false): Promise<ConfirmOffer> {
  try {
    const link = await apiClient.tasks.googleLink(id, series ? "series" : undefined);
    if (!link.linked) return { show: false };
    const label = `Also remove it from your ${calendarsInWords(link.calendars)}`;
    return { show: true, label, warning: guestsCancelWarning(link) };
  } catch {
    return { show: true };
  }
}

function guestsCancelWarning({ organizer_is_you, guest_count }: GoogleLink): string | undefined {
  if (!organizer_is_you || guest_count === 0) return undefined;
  return `This cancels the meeting for your ${countOf(guest_count, "guest")}.`;
}

interface TaskDeleteQuestion {
  id: string;
  title: string;
  body?: string;
  /** The whole series goes. */
  series?: boolean;
  /** Don't ask a user who turned such questions off. */
  honorSetting?: boolean;
}

/** Null when it stays. */
export async function confirmTaskDelete(
  question: TaskDeleteQuestion,
): Promise<{ removeFromGoogle: boolean } | null> {
  const { id, title, body, series, honorSetting } = question;
  const told = await consequencesOf({ kind: "tasks", ids: [id] });
  const { ok, checked } = await confirmWithChoice({
    title,
    body: [body, ...told].filter(Boolean).join("\n\n"),
    confirmLabel: "Delete",
    skip: honorSetting && !useAppStore.getState().confirmDeletes,
    choice: { label: GOOGLE_REMOVE_LABEL, load: () => googleLinkInfo(id, series) },
  });
  return ok ? { removeFromGoogle: checked } : null;
}

const GOOGLE_NOTICES: Record<NonNullable<TaskDeletion["google"]>, string> = {
  pending: "Google Calendar is slow — it'll be updated shortly.",
  not_editable: "Google wouldn't let Halvery change this event — it's not yours to edit.",
  failed:
    "The task was deleted, but Google Calendar did not remove the event. Remove it in Google Calendar.",
  not_yours:
    "The task was deleted. The Google Calendar event belongs to someone else's calendar, so it was left there.",
};

/** What to tell after a deletion that went well. */
export function googleDeleteNotice({ google, calendars }: TaskDeletion): string | null {
  const notice = google && GOOGLE_NOTICES[google];
  return notice ? notice.replaceAll("Google Calendar", calendarsInWords(calendars)) : null;
}
