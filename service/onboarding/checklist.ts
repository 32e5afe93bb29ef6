/** Builds the setup checklist. The user's goals decide its order. */
import { z } from "zod";
import type { SetupCapabilities, SetupChecklist } from "../../domain/api/onboarding.ts";
import type { SetupKey } from "../../domain/setup.ts";
import { canInvoice } from "../billing/settings.ts";
import { googleForCalendars } from "../core/providers/google-calendar.ts";
import type { Service } from "../core/service.ts";
import { readSetting, writeSetting } from "../core/settings/stored.ts";
import type { Tx } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import { countUnusedContacts } from "./example-data.ts";
import { SETUP_STEPS } from "./steps.ts";

const keys = z.array(z.string());

/** The goals of users who haven't chosen any. */
const DEFAULT_GOALS = ["twilio", "email"];

export function setupChecklist({ env }: Pick<Service, "env">, db: Db): SetupChecklist {
  const goals = readSetting(db, "setup_goals", keys);
  const ticked = readSetting(db, "setup_checked", keys) ?? [];
  const goalKeys = ["contacts", ...(goals?.length ? goals : DEFAULT_GOALS)];
  const capabilities = { ...capabilitiesOf(db), calendar: hasCalendar(env, db) };
  const isDone: Record<SetupKey, boolean> = {
    contacts: hasOwnContacts(db),
    twilio: capabilities.sms,
    email: capabilities.email,
    invoice: capabilities.invoicing,
    booking: hasRow(db, "meeting_types", "is_active = 1"),
    mcp: hasRow(db, "assistant_keys", "last_used_at IS NOT NULL AND revoked_at IS NULL"),
  };

  const position = (key: string) =>
    goalKeys.includes(key) ? goalKeys.indexOf(key) : goalKeys.length;
  const items = SETUP_STEPS.toSorted((a, b) => position(a.key) - position(b.key)).map((step) => ({
    ...step,
    done: isDone[step.key],
    checked: ticked.includes(step.key),
    optional: !goalKeys.includes(step.key),
  }));
  const remaining = items.filter((item) => !item.done && !item.checked).length;
  return { items, remaining, complete: remaining === 0, capabilities };
}

export function tickStep(tx: Tx, key: string, checked: boolean): void {
  const others = (readSetting(tx, "setup_checked", keys) ?? []).filter(
    (tickedKey) => tickedKey !== key,
  );
  writeSetting(tx, "setup_checked", checked ? [...others, key] : others);
}

/** `goals` is in the order in which the user chose them. */
export function chooseGoals(tx: Tx, goals: string[]): void {
  writeSetting(tx, "setup_goals", goals);
}

/** Bookings work without another calendar, so it is null where none can be connected. */
const hasCalendar = (env: Service["env"], db: Db): boolean | null =>
  hasRow(db, "outside_calendars", "refresh_token IS NOT NULL") ||
  (googleForCalendars(env) ? false : null);

/** Numbers and mailboxes from a backup count only after the user has signed in to them again. */
function capabilitiesOf(db: Db): Omit<SetupCapabilities, "calendar"> {
  const hasPassword = "id IN (SELECT account_id FROM email_secrets)";
  const sms = hasRow(db, "twilio_numbers") && hasRow(db, "twilio_accounts");
  return {
    sms,
    calls: sms ? hasRow(db, "twilio_numbers", "voice_enabled = 1") : null,
    email: hasRow(db, "email_accounts", hasPassword) || hasRow(db, "resend_accounts"),
    invoicing: canInvoice(db),
  };
}

function hasRow(db: Db, table: string, condition = "true"): boolean {
  const sql = `SELECT 1 FROM ${table} WHERE deleted_at IS NULL AND ${condition} LIMIT 1`;
  return db.get(sql) !== undefined;
}

function hasOwnContacts(db: Db): boolean {
  const all = db.get<{ n: number }>(
    "SELECT count(*) AS n FROM (SELECT 1 FROM contacts WHERE deleted_at IS NULL LIMIT 100)",
  );
  return (all?.n ?? 0) > countUnusedContacts(db);
}
