/** Asks before a task is deleted, and whether its copies in Google Calendar and Outlook are deleted too. */
import type { OutsideCalendarName } from "../../domain/api/calendar.ts";
import type { GoogleLink, TaskDeletion } from "../../domain/api/tasks.ts";
import { apiClient } from "../api/client.ts";
import { consequencesOf } from "../records/confirm-delete.ts";
import { useAppStore } from "../stores/app.ts";
import { type ConfirmOffer, confirmWithChoice } from "../ui/confirm.ts";
import { countOf } from "../ui/counts.ts";

export const GOOGLE_REMOVE_LABEL = "Also remove it from your Google Calendar";

/** The names of the calendars that have a copy. */
const calendarNames = (calendars: readonly OutsideCalendarName[] = ["google"]): string =>
  calendars.length > 1
    ? "Google Calendar and Outlook"
    : calendars.includes("microsoft")
      ? "Outlook calendar"
      : "Google Calendar";

/** If the check for a copy fails, the choice is offered anyway. */
export async function googleRemovalOffer(id: string, series = false): Promise<ConfirmOffer> {
  try {
    const link = await apiClient.tasks.googleLink(id, series ? "series" : undefined);
    if (!link.linked) return { show: false };
    const label = `Also remove it from your ${calendarNames(link.calendars)}`;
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
  /** Whether the whole series is deleted. */
  series?: boolean;
  /** Whether to skip the question for users who turned such questions off. */
  honorSetting?: boolean;
}

/** Returns null if the user cancels. */
export async function confirmTaskDelete(
  question: TaskDeleteQuestion,
): Promise<{ removeFromGoogle: boolean } | null> {
  const { id, title, body, series, honorSetting } = question;
  const warnings = await consequencesOf({ kind: "tasks", ids: [id] });
  const { ok, checked } = await confirmWithChoice({
    title,
    body: [body, ...warnings].filter(Boolean).join("\n\n"),
    confirmLabel: "Delete",
    skip: honorSetting && !useAppStore.getState().confirmDeletes,
    choice: { label: GOOGLE_REMOVE_LABEL, load: () => googleRemovalOffer(id, series) },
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

/** After a deletion, returns what the user should know about the copy, if anything. */
export function googleDeleteNotice({ google, calendars }: TaskDeletion): string | null {
  const notice = google && GOOGLE_NOTICES[google];
  return notice ? notice.replaceAll("Google Calendar", calendarNames(calendars)) : null;
}
