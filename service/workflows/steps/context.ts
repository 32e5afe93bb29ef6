/** Defines what steps can use, and fills in their texts. */
import type { StepConfig, WorkflowStep } from "../../../domain/api/workflows.ts";
import { isEnglish } from "../../../domain/letter-language.ts";
import {
  fillTemplateVariables,
  priceOf,
  type TemplateOptions,
} from "../../../domain/placeholders.ts";
import { toUnambiguousText } from "../../../domain/typed.ts";
import { wholeDaysOf } from "../../../domain/whole-days.ts";
import { textOf } from "../../../domain/workflows/mapping.ts";
import { type RunValues, templateOptionsOf, valueAt } from "../../../domain/workflows/variables.ts";
import { accountCurrency } from "../../billing/settings.ts";
import { dayInWords, timeInWords, timeWithZone } from "../../calendar/times.ts";
import { refuse } from "../../core/refusal.ts";
import { accountZone } from "../../core/settings/zone.ts";
import type { Account, Tx } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import type { Outcome, Run } from "../runs.ts";
import { valuesOf } from "../values.ts";

export interface StepContext {
  tx: Tx;
  run: Run;
  step: WorkflowStep;
  config: StepConfig;
  values: RunValues;
  /** Returns a field of the step with its placeholders filled in. */
  text(name: keyof StepConfig): string;
  /** Like `text`, but with dates, times and the values of deals as people write them. */
  words(name: keyof StepConfig): string;
}

/** Does the step. If it throws, nothing is saved. */
export type StepAction = (acting: StepContext) => Outcome;

export function stepContext(
  db: Account | Tx,
  run: Run,
  step: WorkflowStep,
): Omit<StepContext, "tx"> {
  const { config } = step;
  const values = valuesOf(db, run);
  const text = (name: keyof StepConfig, options?: TemplateOptions) =>
    fill(String(config[name] ?? ""), values, options);
  return { run, step, config, values, text, words: (name) => text(name, inWords(db, values)) };
}

const DATE_OR_TIME = /^\d{4}-\d\d-\d\d(T[\d:.]+Z)?$/;

/**
 * Shows "Monday, March 8, 2027 at 3:00 PM" instead of 2027-03-08T20:00:00.000Z, for guests in their own time zone, and
 * "$700,000" instead of 700000.00.
 */
export function inWords(db: Db, values: RunValues, guestZone?: string): TemplateOptions {
  const { read = () => "" } = templateOptionsOf(values);
  return {
    read(path, isData, message) {
      const text = read(path, isData, message);
      if (isData) return text;
      // Only deals have both fields.
      const cents =
        path.endsWith("amount") && valueAt(values, path.replace(/amount$/, "value_cents"));
      if (text && typeof cents === "number") return priceOf(cents, accountCurrency(db));
      if (!DATE_OR_TIME.test(text) || Number.isNaN(Date.parse(text))) return text;
      const zone = text.includes("T") ? accountZone(db) : "UTC";
      const days = wholeDaysOf({ due_at: text }, zone);
      if (days) return isEnglish(message) ? dayInWords(db, text, zone) : days.first;
      return guestZone ? timeWithZone(db, guestZone, text) : timeInWords(db, text, zone);
    },
  };
}

/** Templates contain such addresses, which users must replace. */
const PLACEHOLDER = /CHANGE-ME/;

export function fill(text: string, values: RunValues, options: TemplateOptions = {}): string {
  if (PLACEHOLDER.test(text)) {
    throw refuse("INVALID_BODY", "Put your own address in the place of CHANGE-ME first.");
  }
  // Other programs can read whole objects as JSON. People can't.
  const defaults = options.isData
    ? { read: (path: string) => textOf(valueAt(values, path)) }
    : templateOptionsOf(values);
  return fillTemplateVariables(text, {}, { ...defaults, ...options }).trim();
}

/**
 * Fills in the step's `value`, which will be read as a number. Numbers of records and programs are written so that their
 * point can't be taken for a thousands separator. In a trigger's texts, people may have meant that.
 */
export function valueIn({ config, values }: Pick<StepContext, "config" | "values">): string {
  return fill(String(config.value ?? ""), values, {
    read(path) {
      const value = valueAt(values, path);
      const isPlain = !path.startsWith("trigger.") && String(Number(value)) === value;
      return typeof value === "number" || isPlain ? toUnambiguousText(value) : textOf(value);
    },
  });
}

/** For the run history: "2027-03-08 15:00". */
export function clockTime(db: Db, time: string): string {
  const shown = Temporal.Instant.from(time).toZonedDateTimeISO(accountZone(db));
  return `${shown.toPlainDate()} ${shown.toPlainTime().toString({ smallestUnit: "minute" })}`;
}

export const done = (detail: string | null, output?: object): Outcome => ({
  status: "ok",
  detail,
  error: null,
  output,
});

export const skipped = (detail: string): Outcome => ({ status: "skipped", detail, error: null });

export const NO_CONTACT = "This run is about no contact.";

export const ANSWERED_ENOUGH =
  "It has answered them often enough today. At the other end may be a program, or somebody who uses their name.";

export const contactOf = ({ values }: Pick<StepContext, "values">): string | null =>
  (values.contact.id as string | undefined) ?? null;
