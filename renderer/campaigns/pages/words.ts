import type { AudienceFilter, AudienceRule } from "../../../domain/api/campaigns/audience.ts";
import { DAY_MS } from "../../../domain/durations.ts";
import { countOf } from "../../ui/counts.ts";
import { dateInWords } from "../../ui/dates.ts";

/** Returns null if nobody was chosen. */
export function audienceSummary(filter: AudienceFilter | null): string | null {
  const rules = [...(filter?.all ?? []), ...(filter?.any ?? [])];
  const chosen = filter?.include_contacts?.length ?? 0;
  if (rules.length === 0) return chosen > 0 ? countOf(chosen, "chosen contact") : null;
  return rulesSummary(rules) + (chosen > 0 ? ` + ${chosen.toLocaleString()} chosen` : "");
}

function rulesSummary(rules: AudienceRule[]): string {
  if (rules.some(({ type }) => type === "all_contacts")) return "All contacts";
  const statuses = rules.flatMap((rule) => (rule.type === "status" ? rule.value : []));
  if (rules.every(({ type }) => type === "status")) {
    return statuses.length === 1 ? "A status" : countOf(statuses.length, "status", "statuses");
  }
  if (rules.every(({ type }) => type === "tag")) {
    return rules.length === 1 ? "A tag" : countOf(rules.length, "tag");
  }
  return countOf(rules.length, "rule");
}

const WEEK_MS = 7 * DAY_MS;

/** "9:00 AM Tue" within a week, otherwise with the date. */
export function scheduledTimeText(at: string, now = Date.now()): string {
  const time = dateInWords(at, { hour: "numeric", minute: "2-digit" });
  const ahead = Date.parse(at) - now;
  if (ahead >= 0 && ahead < WEEK_MS) return `${time} ${dateInWords(at, { weekday: "short" })}`;
  const isThisYear = new Date(at).getFullYear() === new Date(now).getFullYear();
  const day = dateInWords(at, {
    month: "short",
    day: "numeric",
    ...(!isThisYear && { year: "numeric" }),
  });
  return `${day}, ${time}`;
}

let monthNames: Set<string> | undefined;

/** Returns the names of the months in lower case, in the form that the user's language has beside a year. */
function months(): Set<string> {
  monthNames ??= new Set(
    Array.from({ length: 12 }, (_, month) => monthOf(monthAndYear(new Date(2000, month, 1)))),
  );
  return monthNames;
}

const monthAndYear = (date: Date) => dateInWords(date, { month: "long", year: "numeric" });
const monthOf = (text: string) =>
  text.replace(/\d{4}/, "").replace(/\s+/g, " ").trim().toLowerCase();

/** Replaces the month in the name of an issue: "Market update — June 2025" becomes "Market update — July 2026". */
export function nextIssueName(name: string, now = new Date()): string {
  const [, before = name, ending = ""] = /^(.*)\s+[—-]\s+(.+)$/s.exec(name) ?? [];
  const base = months().has(monthOf(ending)) ? before : name;
  return `${base.replace(/\s+\(copy\)$/i, "")} — ${monthAndYear(now)}`;
}
