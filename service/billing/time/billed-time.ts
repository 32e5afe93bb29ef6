/** Links time entries to invoices. An entry is billed once, and can't change while an invoice bills it. */
import type { TimeLine } from "../../../domain/api/time.ts";
import { formatDurationShort, formatHoursDecimal } from "../../../domain/durations.ts";
import { fromMinorPreview } from "../../../domain/money.ts";
import { englishOf } from "../../../domain/typed.ts";
import { refuse } from "../../core/refusal.ts";
import { accountCountry } from "../../core/settings/country.ts";
import { accountZone } from "../../core/settings/zone.ts";
import type { Tx } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import type { Line } from "../rows.ts";
import { accountCurrency } from "../settings.ts";
import { timeBillingOf } from "../setup/choices.ts";

/** Whether an invoice `i` can bill a time entry `e`: it is for the same customer, for their company, or for nobody. */
const IS_BILLABLE = `((e.contact_id IS NULL AND e.company_id IS NULL)
  OR e.contact_id = i.contact_id OR e.company_id = i.company_id
  OR (e.contact_id IS NULL
    AND e.company_id = (SELECT company_id FROM contacts WHERE id = i.contact_id)))`;

/** Links exactly the time entries that the invoice's lines name. */
export function linkBilledTime(
  tx: Tx,
  invoiceId: string,
  lines: Pick<Line, "time_entry_id">[],
): void {
  const ids = lines.flatMap(({ time_entry_id }) => time_entry_id ?? []);
  const idsJson = JSON.stringify(ids);
  tx.run(
    `UPDATE time_entries SET invoice_id = NULL
     WHERE invoice_id = ? AND id NOT IN (SELECT value FROM json_each(?))`,
    invoiceId,
    idsJson,
  );
  const linked = tx.run(
    `UPDATE time_entries AS e SET invoice_id = i.id FROM invoices i
     WHERE i.id = ? AND e.id IN (SELECT value FROM json_each(?))
       AND coalesce(e.invoice_id, i.id) = i.id AND e.duration_sec IS NOT NULL
       AND e.deleted_at IS NULL AND ${IS_BILLABLE}`,
    invoiceId,
    idsJson,
  );
  if (linked < ids.length) throw refuseTime(tx, ids, invoiceId);
}

/** Names the entries that can't be billed. Somebody else may have billed them since they were chosen. */
function refuseTime(db: Db, ids: string[], invoiceId: string | null = null) {
  const names = db.all<{ name: string }>(
    `SELECT coalesce(nullif(trim(e.description), ''), 'Time') AS name
     FROM json_each(?1) wanted LEFT JOIN time_entries e ON e.id = wanted.value AND e.deleted_at IS NULL
     LEFT JOIN invoices i ON i.id = ?2
     GROUP BY wanted.value
     HAVING e.id IS NULL OR e.duration_sec IS NULL OR e.invoice_id IS NOT ?2 OR count(*) > 1
       OR (i.id IS NOT NULL AND ${IS_BILLABLE} IS NOT TRUE)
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

export function unlinkBilledTime(tx: Tx, invoiceId: string): void {
  linkBilledTime(tx, invoiceId, []);
}

interface TimeRow {
  id: string;
  started_at: string;
  duration_sec: number;
  description: string | null;
  rate_minor: number | null;
  currency: string | null;
  deal_title: string | null;
}

/** Returns the entries as invoice lines, in the same order. Without a rate in this currency, a line has no price. */
export function timeLines(db: Db, ids: string[], currency: string): TimeLine[] {
  const rows = db.all<TimeRow>(
    `SELECT e.*, d.title AS deal_title FROM json_each(?) wanted
     JOIN time_entries e ON e.id = wanted.value
     LEFT JOIN deals d ON d.id = e.deal_id AND d.deleted_at IS NULL
     WHERE e.invoice_id IS NULL AND e.duration_sec IS NOT NULL ORDER BY wanted.key`,
    JSON.stringify(ids),
  );
  if (rows.length < ids.length) throw refuseTime(db, ids);
  const { default_rate, rounding_minutes, rounding_mode } = timeBillingOf(db);
  const defaultRate = currency === accountCurrency(db) ? default_rate : null;
  const day = new Intl.DateTimeFormat(englishOf(accountCountry(db)), {
    dateStyle: "medium",
    timeZone: accountZone(db),
  });

  return rows.map((row) => {
    const { rate_minor, duration_sec, deal_title } = row;
    const seconds = roundTime(rounding_minutes * 60, rounding_mode, duration_sec);
    const about = [
      day.format(Date.parse(row.started_at)),
      formatDurationShort(seconds),
      deal_title,
    ];
    const ownRate = row.currency === currency ? rate_minor : null;
    return {
      time_entry_id: row.id,
      name: row.description?.trim() || "Time",
      description: about.filter(Boolean).join(" · "),
      quantity: formatHoursDecimal(seconds),
      unit_price:
        ownRate === null
          ? rate_minor === null
            ? defaultRate
            : null
          : fromMinorPreview(ownRate, currency),
    };
  });
}

function roundTime(step: number, mode: "up" | "nearest", seconds: number): number {
  if (step === 0) return seconds;
  const steps = seconds / step;
  return step * (mode === "up" ? Math.ceil(steps) : Math.round(steps));
}
