/** Describes in one line what a step does, as far as its settings are filled in. */
import type { StepConfig, StopIf } from "../../../domain/api/workflows.ts";
import { formatDelaySeconds } from "../../../domain/workflows/waits.ts";
import { countOf } from "../../ui/counts.ts";

const MAX_LENGTH = 60;
export const quoted = (text: string) =>
  `"${text.slice(0, MAX_LENGTH)}${text.length > MAX_LENGTH ? "…" : ""}"`;

export function branchInWords({ condition, then = [], else: otherwise = [] }: StepConfig) {
  const { all = [], any = [] } = condition ?? {};
  const conditions = all.length + any.length;
  if (conditions === 0) return "";
  return `If ${countOf(conditions, "condition")} match → ${countOf(then.length, "step")}, else ${otherwise.length}`;
}

const STOPS: [keyof StopIf, string][] = [
  ["reply", "reply"],
  ["meeting", "book a meeting"],
  ["optout", "opt out"],
];

export function waitInWords(config: StepConfig): string {
  const { until_date: date, until_time: time, delay_seconds: seconds, stop_if } = config;
  const stops = STOPS.filter(([key]) => stop_if?.[key]).map(([, words]) => words);
  const suffix = stops.length > 0 ? ` · stop if they ${stops.join(" / ")}` : "";
  if (date === "") return "Wait until a date (not picked yet)";
  if (date) {
    const offset = config.until_offset_days ?? 0;
    const days = `${countOf(Math.abs(offset), "day")} ${offset < 0 ? "before" : "after"} `;
    return `Wait until ${offset ? days : ""}${date} at ${time || "09:00"}${suffix}`;
  }
  if (time) return `Wait until the next ${time}${suffix}`;
  return seconds ? `Wait ${formatDelaySeconds(seconds)} before next step${suffix}` : "";
}
