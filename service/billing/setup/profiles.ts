/** The billing details of contacts and companies. Each has one profile at most. */
import type { BillingProfile, BillingProfileBody } from "../../../domain/api/billing/saved.ts";
import { mergeWithStored } from "../../core/records/changes.ts";
import { checkLinks } from "../../core/records/links.ts";
import { refuse } from "../../core/refusal.ts";
import { insert, type Tx, update } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { recalculateDrafts } from "../drafts.ts";
import { noteRemovedAddress } from "../emails/removed-addresses.ts";
import type { BilledTo } from "../rows.ts";
import { accountCurrency, storedSettings } from "../settings.ts";

const DEFAULT_PAYMENT_DAYS = 30;

type ProfileRow = Omit<BillingProfile, "tax_exempt"> & { tax_exempt: 0 | 1 };

export function profilesWhere(db: Db, condition = "TRUE", ...args: string[]): BillingProfile[] {
  const rows = db.all<ProfileRow>(
    `SELECT id, contact_id, company_id, currency, payment_terms_days, billing_email,
       billing_address, tax_id, is_tax_exempt AS tax_exempt
     FROM billing_profiles WHERE deleted_at IS NULL AND ${condition} ORDER BY created_at, id`,
    ...args,
  );
  return rows.map((row) => ({ ...row, tax_exempt: row.tax_exempt === 1 }));
}

export function profileOf(
  db: Db,
  { contact_id, company_id }: Partial<BilledTo>,
): BillingProfile | null {
  const [column, id] = contact_id ? ["contact_id", contact_id] : ["company_id", company_id];
  return (id && profilesWhere(db, `${column} = ?`, id)[0]) || null;
}

/** Returns how many days the customer has to pay. */
export const paymentDaysOf = (db: Db, customer: BilledTo): number =>
  profileOf(db, customer)?.payment_terms_days ??
  storedSettings(db).default_terms_days ??
  DEFAULT_PAYMENT_DAYS;

function profileById(db: Db, id: string): BillingProfile {
  const [profile] = profilesWhere(db, "id = ?", id);
  if (!profile) throw refuse("NOT_FOUND", "These billing details are no longer there.");
  return profile;
}

/** Updates the profile if the customer has one already. */
export function createProfile(
  tx: Tx,
  { before, ...body }: BillingProfileBody & { before?: object },
): BillingProfile {
  const contact_id = body.contact_id ?? null;
  const company_id = contact_id ? null : (body.company_id ?? null);
  if (!contact_id && !company_id) {
    throw refuse("INVALID_BODY", "Say whose billing details these are.");
  }
  checkLinks(tx, { contact_id, company_id });
  const existing = profileOf(tx, { contact_id, company_id });
  if (existing) return updateProfile(tx, existing.id, { ...body, before });
  const id = insert(tx, "billing_profiles", {
    contact_id,
    company_id,
    currency: accountCurrency(tx),
    payment_terms_days: storedSettings(tx).default_terms_days ?? DEFAULT_PAYMENT_DAYS,
  });
  return updateProfile(tx, id, body);
}

const FIELD_LABELS = {
  billing_email: "Billing email",
  billing_address: "Billing address",
  tax_id: "Tax number",
  currency: "Currency",
  payment_terms_days: "Days to pay",
} as const;

/**
 * Merges the details of two contacts: the other's details fill blanks. Returns those that don't fit, as lines of text.
 */
export function mergeProfiles(tx: Tx, keptId: string, otherId: string): string[] {
  const kept = profileOf(tx, { contact_id: keptId });
  const other = profileOf(tx, { contact_id: otherId });
  // A single profile stays as it is.
  if (!kept || !other) return [];
  // 0 is a real value (pay at once), so compare with null.
  const names = (Object.keys(FIELD_LABELS) as (keyof typeof FIELD_LABELS)[]).filter(
    (name) => other[name] !== null,
  );
  const blank = names.filter((name) => kept[name] === null);
  updateProfile(tx, kept.id, Object.fromEntries(blank.map((name) => [name, other[name]])));
  const differing = names.filter((name) => kept[name] !== null && kept[name] !== other[name]);
  const exempt =
    other.tax_exempt === kept.tax_exempt ? [] : [`Tax exempt: ${other.tax_exempt ? "yes" : "no"}`];
  return [...differing.map((name) => `${FIELD_LABELS[name]}: ${other[name]}`), ...exempt];
}

/** The customer of a profile can't be changed. */
export function updateProfile(
  tx: Tx,
  id: string,
  body: BillingProfileBody & { before?: object },
): BillingProfile {
  const before = profileById(tx, id);
  const next = mergeWithStored(before, body);
  const { contact_id: _contact, company_id: _company, tax_exempt, ...fields } = next;
  const changes = Object.entries(fields).filter(([, value]) => value !== undefined);
  const is_tax_exempt = Number(tax_exempt ?? before.tax_exempt);
  update(tx, "billing_profiles", id, { ...Object.fromEntries(changes), is_tax_exempt });
  recalculateDrafts(tx, before);
  const after = profileById(tx, id);
  noteRemovedAddress(tx, before, before.billing_email, after.billing_email);
  return after;
}
