/** The smaller settings of billing, each a record of its own: taxes to choose from, tax numbers, reminders, time. */
import { z } from "zod";
import type {
  PaymentReminderSettings,
  TaxPreset,
  TaxPresetsReply,
  TimeBilling,
} from "../../../domain/api/billing/settings.ts";
import { name, text } from "../../ground/http/read.ts";
import { withOthersChanges } from "../../ground/records/changes.ts";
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

const days = z.array(z.number()).max(100);
export const reminders = z.object({ enabled: z.boolean(), days, before: days });
/** Invoices that fell due before they were switched on are left alone. */
const storedReminders = reminders.extend({ since: z.string().nullable() });
export type Reminders = z.infer<typeof storedReminders>;

const USUAL: Reminders = { enabled: false, days: [3, 10], before: [], since: null };
const MOST_DAYS = 365;
const MOST_BEFORE = 30;

export const remindersOf = (db: Db): Reminders =>
  readStored(db, "payment_reminders", storedReminders) ?? USUAL;

/** Answers what was kept of it: each day once, in order, up to two of them before the due date. */
export function saveReminders(tx: Tx, wanted: PaymentReminderSettings): PaymentReminderSettings {
  const before = remindersOf(tx);
  const kept = {
    enabled: wanted.enabled,
    days: daysUpTo(wanted.days, MOST_DAYS).slice(0, 10),
    before: daysUpTo(wanted.before, MOST_BEFORE).slice(0, 2),
  };
  const since = before.enabled ? before.since : accountDay(tx);
  store(tx, "payment_reminders", { ...kept, since: wanted.enabled ? since : null });
  return kept;
}

const daysUpTo = (list: number[], most: number): number[] =>
  [...new Set(list)]
    .filter((day) => Number.isInteger(day) && day >= 1 && day <= most)
    .sort((a, b) => a - b);
