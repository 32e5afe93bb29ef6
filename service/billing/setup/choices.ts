/** The smaller settings of billing, each a record of its own: taxes to choose from, tax numbers, reminders, time. */
import { z } from "zod";
import type {
  PaymentReminderSettings,
  TaxPreset,
  TaxPresetsReply,
  TimeBilling,
} from "../../../domain/api/billing/settings.ts";
import { toMinor } from "../../../domain/money.ts";
import { name, text } from "../../ground/http/read.ts";
import { changing, keepOthersChanges, withOthersChanges } from "../../ground/records/changes.ts";
import { readStored, store } from "../../ground/settings/stored.ts";
import { accountDay } from "../../ground/settings/zone.ts";
import type { Tx } from "../../ground/store/account.ts";
import type { Db } from "../../ground/store/sqlite.ts";
import { amount, rate } from "../payload.ts";

export const taxPresets = z
  .array(z.object({ name: name(100), rate, is_default: z.boolean() }))
  .max(100, "are more than 100")
  .refine((presets) => presets.filter((one) => one.is_default).length < 2, "have two defaults");

export const taxNumbers = z
  .array(z.object({ label: text(100).trim(), number: text(100).trim() }))
  .max(20, "are more than 20");

export const presetsOf = (db: Db): TaxPreset[] => readStored(db, "tax_presets", taxPresets) ?? [];

/** Of two defaults that were chosen at once, the one stays that was stored first: whoever saves sees it at once. */
export function savePresets(tx: Tx, body: TaxPresetsReply & { before?: object }): TaxPreset[] {
  const stored = presetsOf(tx);
  const { presets } = withOthersChanges({ presets: stored }, body);
  const known = stored.find((one) => one.is_default)?.name;
  const isTwice = presets.filter((one) => one.is_default).length > 1;
  const kept = isTwice
    ? presets.map((one) => ({ ...one, is_default: one.is_default && one.name === known }))
    : presets;
  store(tx, "tax_presets", kept);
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
  readStored(db, "time_billing", timeBilling) ?? {
    default_rate: null,
    rounding_minutes: 0,
    rounding_mode: "up",
  };

/** So that what months of worked time come to is always exact. */
export const MOST_RATE = 10_000_000_000;

/** What an hour costs, in the smallest unit of the currency; null when it is no such amount. */
export function hourlyRate(typed: string, currency: string): number | null {
  const minor = toMinor(typed, currency);
  return minor === null || minor < 0n || minor > MOST_RATE ? null : Number(minor);
}

const MOST_DAYS = 365;
const MOST_BEFORE = 30;

/** Keeps each day once, in order. */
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
  days: daysUpTo(MOST_DAYS, 10),
  before: daysUpTo(MOST_BEFORE, 2),
});
const { before: days_before, ...others } = reminders.shape;
/** Where `before` holds days, an older desktop has sent it. */
export const reminderPatch = z.union([
  changing(z.object({ ...others, days_before }).partial()),
  reminders
    .partial()
    .required({ before: true })
    .transform(({ before: days_before, ...rest }) => ({ ...rest, days_before, before: undefined })),
]);

/** Invoices that fell due before they were switched on are left alone. */
const storedReminders = reminders.extend({ since: z.string().nullable() });
export type Reminders = z.infer<typeof storedReminders>;

const USUAL: Reminders = { enabled: false, days: [3, 10], before: [], since: null };

export const remindersOf = (db: Db): Reminders =>
  readStored(db, "payment_reminders", storedReminders) ?? USUAL;

/** Answers what was kept of it. */
export function saveReminders(
  tx: Tx,
  { before: began, ...changes }: z.output<typeof reminderPatch>,
): PaymentReminderSettings {
  const { since, enabled, days, before } = remindersOf(tx);
  const stored = { enabled, days, days_before: before };
  keepOthersChanges(stored, changes, began);
  const { days_before, ...rest } = { ...stored, ...changes };
  const kept = { ...rest, before: days_before };
  const first = enabled ? since : accountDay(tx);
  store(tx, "payment_reminders", { ...kept, since: kept.enabled ? first : null });
  return kept;
}
