/** What a step is given to act with. */
import type { StepConfig } from "../../../domain/api/workflows.ts";
import { fillTemplateVariables, type TemplateOptions } from "../../../domain/placeholders.ts";
import { type RunValues, readingFrom } from "../../../domain/workflows/variables.ts";
import { refuse } from "../../refusal.ts";
import type { Account, Tx } from "../../store/account.ts";
import type { Db } from "../../store/sqlite.ts";
import { accountZone } from "../../tasks/dates.ts";
import type { Outcome, Run } from "../runs.ts";
import { valuesOf } from "../values.ts";

export interface Acting {
  tx: Tx;
  run: Run;
  config: StepConfig;
  values: RunValues;
  /** The text of that name, filled in and trimmed; blank where there is none. */
  text(name: keyof StepConfig): string;
}

/** Acts, or refuses: nothing of it is kept then. */
export type Act = (acting: Acting) => Outcome;

export function actingFor(db: Account | Tx, run: Run, config: StepConfig): Omit<Acting, "tx"> {
  const values = valuesOf(db, run);
  return { run, config, values, text: (name) => fill(String(config[name] ?? ""), values) };
}

/** Starter workflows hold addresses that stand for the user's own. */
const PLACEHOLDER = /CHANGE-ME/;

export function fill(text: string, values: RunValues, options: TemplateOptions = {}): string {
  if (PLACEHOLDER.test(text)) {
    throw refuse("INVALID_BODY", "Put your own address in the place of CHANGE-ME first.");
  }
  return fillTemplateVariables(text, {}, { ...readingFrom(values), ...options }).trim();
}

/** As the account's clock shows it. */
export function timeInWords(db: Db, time: string): string {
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

export const ENOUGH =
  "It has answered them often enough today. Two programs that answer each other would never end.";

export const contactOf = ({ values }: Pick<Acting, "values">): string | null =>
  (values.contact.id as string | undefined) ?? null;
