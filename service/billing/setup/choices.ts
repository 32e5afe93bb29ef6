/** Smaller billing settings, each stored by itself: tax presets, tax numbers, reminders, time billing. */
import { z } from "zod";
import type {
  PaymentReminderSettings,
  TaxPreset,
  TaxPresetsReply,
  TimeBilling,
} from "../../../domain/api/billing/settings.ts";
import { toMinor } from "../../../domain/money.ts";
import { name, text } from "../../core/http/read.ts";
import { assertNoConflict, mergeWithStored, withBefore } from "../../core/records/changes.ts";
import { readSetting, writeSetting } from "../../core/settings/stored.ts";
import { accountDay } from "../../core/settings/zone.ts";
import type { Tx } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { amount, rate } from "../request-schemas.ts";

export const taxPresets = z
  .array(z.object({ name: name(100), rate, is_default: z.boolean() }))
  .max(100, "are more than 100")
  .refine(
    (presets) => presets.filter((preset) => preset.is_default).length < 2,
    "have two defaults",
  );

export const taxNumbers = z
  .array(z.object({ label: text(100).trim(), number: text(100).trim() }))
  .max(20, "are more than 20");

export const taxPresetsOf = (db: Db): TaxPreset[] =>
  readSetting(db, "tax_presets", taxPresets) ?? [];

/** If two people choose a default at the same time, the first preset stays. The second person sees that at once. */
export function saveTaxPresets(tx: Tx, body: TaxPresetsReply & { before?: object }): TaxPreset[] {
  const stored = taxPresetsOf(tx);
  const { presets } = mergeWithStored({ presets: stored }, body);
  const formerDefault = stored.find((preset) => preset.is_default)?.name;
  const hasTwoDefaults = presets.filter((preset) => preset.is_default).length > 1;
  const kept = hasTwoDefaults
    ? presets.map((preset) => ({
        ...preset,
        is_default: preset.is_default && preset.name === formerDefault,
      }))
    : presets;
  writeSetting(tx, "tax_presets", kept);
  return kept;
}

export const timeBilling = z.object({
  default_rate: z
    .union([z.literal(""), amount])
    .nullable()
    .transform((typed) => typed || null),
  rounding_minutes: z.literal([0, 6, 10, 15, 30], "is none of 0, 6, 10, 15, 30"),
  rounding_mode: z.enum(["up", "nearest"]),
});

export const timeBillingOf = (db: Db): TimeBilling =>
  readSetting(db, "time_billing", timeBilling) ?? {
    default_rate: null,
    rounding_minutes: 0,
    rounding_mode: "up",
  };

/** Keeps the price of months of work within exact numbers. */
export const MAX_RATE = 10_000_000_000;

/** Returns an hourly rate in the smallest unit of the currency, or null if it isn't valid. */
export function hourlyRate(typed: string, currency: string): number | null {
  const minor = toMinor(typed, currency);
  return minor === null || minor < 0n || minor > MAX_RATE ? null : Number(minor);
}

const MAX_DAYS_AFTER = 365;
const MAX_DAYS_BEFORE = 30;

/** Keeps each valid day once, in order. */
const daysUpTo = (most: number, count: number) =>
  z
    .array(z.number())
    .max(100)
    .transform((list) =>
      [...new Set(list)]
        .filter((day) => Number.isInteger(day) && day >= 1 && day <= most)
        .sort((a, b) => a - b)
        .slice(0, count),
    );

const reminders = z.object({
  enabled: z.boolean(),
  days: daysUpTo(MAX_DAYS_AFTER, 10),
  before: daysUpTo(MAX_DAYS_BEFORE, 2),
});
const { before: days_before, ...others } = reminders.shape;
/** Older desktops send the days before the due date as `before`. */
export const reminderPatch = z.union([
  withBefore(z.object({ ...others, days_before }).partial()),
  reminders
    .partial()
    .required({ before: true })
    .transform(({ before: days_before, ...rest }) => ({ ...rest, days_before, before: undefined })),
]);

/** Invoices that were due before reminders were switched on get none. */
const storedReminders = reminders.extend({ since: z.string().nullable() });
export type Reminders = z.infer<typeof storedReminders>;

const DEFAULT_REMINDERS: Reminders = { enabled: false, days: [3, 10], before: [], since: null };

export const remindersOf = (db: Db): Reminders =>
  readSetting(db, "payment_reminders", storedReminders) ?? DEFAULT_REMINDERS;

export function saveReminders(
  tx: Tx,
  { before: formerValues, ...changes }: z.output<typeof reminderPatch>,
): PaymentReminderSettings {
  const { since, enabled, days, before: daysBefore } = remindersOf(tx);
  const stored = { enabled, days, days_before: daysBefore };
  assertNoConflict(stored, changes, formerValues);
  const { days_before, ...rest } = { ...stored, ...changes };
  const kept = { ...rest, before: days_before };
  const first = enabled ? since : accountDay(tx);
  writeSetting(tx, "payment_reminders", { ...kept, since: kept.enabled ? first : null });
  return kept;
}
