/** Formats the times of workflows and webhooks, which are in seconds since 1970. */
import { dateInWords } from "../ui/dates.ts";

const TIME = { month: "short", day: "numeric", hour: "numeric", minute: "2-digit" } as const;

/** "Mar 5, 3:07 PM", with the year unless it is the present one. */
export function formatUnixShort(seconds: number | null | undefined): string {
  if (!seconds) return "—";
  const date = new Date(seconds * 1_000);
  const isThisYear = date.getFullYear() === new Date().getFullYear();
  return dateInWords(date, isThisYear ? TIME : { ...TIME, year: "numeric" });
}

/** "Thu, Mar 5, 3:07 PM" */
export const formatRunTime = (seconds: number): string =>
  dateInWords(seconds * 1_000, { weekday: "short", ...TIME });
