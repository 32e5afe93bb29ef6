import type { ComparisonOp, WorkflowCondition, WorkflowConditionGroup } from "../api/workflows.ts";
import { DAY_MS } from "../durations.ts";
import { type AmountFormat, readTypedNumber } from "../typed.ts";
import { textOf } from "./mapping.ts";
import { type RunValues, valueAt } from "./variables.ts";

export interface Comparison {
  op: ComparisonOp;
  label: string;
  /** Is shown under "Numbers & dates". */
  ordered?: true;
}

/** In the order of the menu. */
export const COMPARISONS: readonly Comparison[] = [
  { op: "equals", label: "equals" },
  { op: "not_equals", label: "not equals" },
  { op: "contains", label: "contains" },
  { op: "not_contains", label: "not contains" },
  { op: "starts_with", label: "starts with" },
  { op: "ends_with", label: "ends with" },
  { op: "is_set", label: "is set" },
  { op: "is_empty", label: "is empty" },
  { op: "includes_tag", label: "includes tag" },
  { op: "greater_than", label: "> greater than", ordered: true },
  { op: "greater_or_equal", label: "≥ greater or equal", ordered: true },
  { op: "less_than", label: "< less than", ordered: true },
  { op: "less_or_equal", label: "≤ less or equal", ordered: true },
  { op: "older_than_days", label: "older than (days)", ordered: true },
  { op: "newer_than_days", label: "newer than (days)", ordered: true },
];

export const needsValue = (op: ComparisonOp): boolean => op !== "is_set" && op !== "is_empty";

/** `amountFormat` tells how the user, who typed the values in the conditions, writes numbers. */
export function conditionHolds(
  group: WorkflowConditionGroup | null | undefined,
  values: RunValues,
  now: number,
  amountFormat: AmountFormat = { isPointThousands: false },
): boolean {
  const { all = [], any = [] } = group ?? {};
  const holds = (condition: WorkflowCondition) => compare(condition, values, now, amountFormat);
  return all.every(holds) && (any.length === 0 || any.some(holds));
}

function compare(
  { field, op, value }: WorkflowCondition,
  values: RunValues,
  now: number,
  amountFormat: AmountFormat,
): boolean {
  const path = field.trim();
  const found = valueAt(values, path);
  const left = folded(found);
  const right = folded(value);
  const typedNumber = (typed: unknown) =>
    typeof typed === "number"
      ? typed
      : (readTypedNumber(textOf(typed), amountFormat) ?? Number.NaN);
  /** Compares numbers or times. Returns NaN if the two values are neither, so that no comparison is true. */
  const difference = () => {
    // Guests type answers in forms in the user's number format, and custom fields may hold such texts. Numbers from
    // programs never look like "10.000".
    const isTyped =
      typeof found === "string" && (path.startsWith("trigger.") || String(Number(found)) !== found);
    const asNumbers = (isTyped ? typedNumber(found) : numberOf(left)) - typedNumber(value);
    return Number.isNaN(asNumbers) ? timeOf(left) - timeOf(right) : asNumbers;
  };
  const age = () => (now - timeOf(left)) / DAY_MS;
  switch (op) {
    case "equals":
      return left === right;
    case "not_equals":
      return left !== right;
    case "contains":
      return left.includes(right);
    case "not_contains":
      return !left.includes(right);
    case "starts_with":
      return left.startsWith(right);
    case "ends_with":
      return left.endsWith(right);
    case "is_set":
      return left !== "";
    case "is_empty":
      return left === "";
    case "includes_tag": {
      const tags = Array.isArray(found) ? found : values.entity.tags;
      return Array.isArray(tags) && tags.some((tag) => folded(tag) === right);
    }
    case "greater_than":
      return difference() > 0;
    case "greater_or_equal":
      return difference() >= 0;
    case "less_than":
      return difference() < 0;
    case "less_or_equal":
      return difference() <= 0;
    case "older_than_days":
      if (left === "") return right !== "" && path.endsWith("last_contacted_at");
      return age() > typedNumber(value);
    case "newer_than_days":
      return age() < typedNumber(value);
  }
}

const folded = (value: unknown) => textOf(value).trim().toLowerCase();

/** Amounts of records have commas between thousands. */
const numberOf = (text: string) =>
  text === "" ? Number.NaN : Number(text.replace(/(?<=\d),(?=\d{3}\b)/g, ""));
const timeOf = (text: string) =>
  /^\d{4}-\d\d-\d\d/.test(text) ? Date.parse(text.toUpperCase()) : Number.NaN;
