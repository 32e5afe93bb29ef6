/** Worked time on invoices: an entry is billed once, and can't change as long as its invoice holds it. */
import type { TimeLine } from "../../../domain/api/time.ts";
import { formatDurationShort, formatHoursDecimal } from "../../../domain/durations.ts";
import { fromMinorPreview } from "../../../domain/money.ts";
import { refuse } from "../../ground/refusal.ts";
import { accountZone } from "../../ground/settings/zone.ts";
import type { Tx } from "../../ground/store/account.ts";
import type { Db } from "../../ground/store/sqlite.ts";
import type { Line } from "../rows.ts";
import { ownCurrency } from "../settings.ts";
import { timeBillingOf } from "../setup/choices.ts";

/** Whose time `e` an invoice `i` can bill: its customer's, that of their company, and what was logged for nobody. */
const IS_THEIRS = `((e.contact_id IS NULL AND e.company_id IS NULL)
  OR e.contact_id = i.contact_id OR e.company_id = i.company_id
  OR (e.contact_id IS NULL
    AND e.company_id = (SELECT company_id FROM contacts WHERE id = i.contact_id)))`;

/** The invoice bills the time that its lines name, and no other. */
export function holdTime(tx: Tx, invoiceId: string, lines: Pick<Line, "time_entry_id">[]): void {
  const ids = lines.flatMap(({ time_entry_id }) => time_entry_id ?? []);
  const wanted = JSON.stringify(ids);
  tx.run(
    `UPDATE time_entries SET invoice_id = NULL
     WHERE invoice_id = ? AND id NOT IN (SELECT value FROM json_each(?))`,
    invoiceId,
    wanted,
  );
  const held = tx.run(
    `UPDATE time_entries AS e SET invoice_id = i.id FROM invoices i
     WHERE i.id = ? AND e.id IN (SELECT value FROM json_each(?))
       AND coalesce(e.invoice_id, i.id) = i.id AND e.duration_sec IS NOT NULL
       AND e.deleted_at IS NULL AND ${IS_THEIRS}`,
    invoiceId,
    wanted,
  );
  if (held < ids.length) throw billedElsewhere(tx, ids, invoiceId);
}

/** Somebody else may have billed it since it was chosen. */
function billedElsewhere(db: Db, ids: string[], invoiceId: string | null = null) {
  const names = db.all<{ name: string }>(
    `SELECT coalesce(nullif(trim(e.description), ''), 'Time') AS name
     FROM json_each(?1) wanted LEFT JOIN time_entries e ON e.id = wanted.value AND e.deleted_at IS NULL
     LEFT JOIN invoices i ON i.id = ?2
     GROUP BY wanted.value
     HAVING e.id IS NULL OR e.duration_sec IS NULL OR e.invoice_id IS NOT ?2 OR count(*) > 1
       OR (i.id IS NOT NULL AND ${IS_THEIRS} IS NOT TRUE)
     ORDER BY min(wanted.key)`,
    JSON.stringify(ids),
    invoiceId,
  );
  const [first, ...others] = names.map(({ name }) => `“${name}”`);
  const which = others.length > 0 ? `${first} and ${others.length} more` : first;
  return refuse(
    "CONFLICT",
    `Some of this time is on an invoice already, still running, somebody else's, or gone: ${which}. Take it off here.`,
  );
}

export function releaseTime(tx: Tx, invoiceId: string): void {
  holdTime(tx, invoiceId, []);
}

interface Worked {
  id: string;
  started_at: string;
  duration_sec: number;
  description: string | null;
  rate_minor: number | null;
  currency: string | null;
  deal_title: string | null;
}

/** What the entries would be on an invoice, in their order. Time without a rate in the currency has no price. */
export function timeLines(db: Db, ids: string[], currency: string): TimeLine[] {
  const rows = db.all<Worked>(
    `SELECT e.*, d.title AS deal_title FROM json_each(?) wanted
     JOIN time_entries e ON e.id = wanted.value
     LEFT JOIN deals d ON d.id = e.deal_id AND d.deleted_at IS NULL
     WHERE e.invoice_id IS NULL AND e.duration_sec IS NOT NULL ORDER BY wanted.key`,
    JSON.stringify(ids),
  );
  if (rows.length < ids.length) throw billedElsewhere(db, ids);
  const { default_rate, rounding_minutes, rounding_mode } = timeBillingOf(db);
  const usual = currency === ownCurrency(db) ? default_rate : null;
  const day = new Intl.DateTimeFormat("en", { dateStyle: "medium", timeZone: accountZone(db) });

  return rows.map((row) => {
    const { rate_minor, duration_sec, deal_title } = row;
    const seconds = roundedTo(rounding_minutes * 60, rounding_mode, duration_sec);
    const about = [
      day.format(Date.parse(row.started_at)),
      formatDurationShort(seconds),
      deal_title,
    ];
    const own = row.currency === currency ? rate_minor : null;
    return {
      time_entry_id: row.id,
      name: row.description?.trim() || "Time",
      description: about.filter(Boolean).join(" · "),
      quantity: formatHoursDecimal(seconds),
      unit_price:
        own === null ? (rate_minor === null ? usual : null) : fromMinorPreview(own, currency),
    };
  });
}

function roundedTo(step: number, mode: "up" | "nearest", seconds: number): number {
  if (step === 0) return seconds;
  const steps = seconds / step;
  return step * (mode === "up" ? Math.ceil(steps) : Math.round(steps));
}
