/** Logs data that helps to find out why a contact isn't found by phone number. Used only if diagnostics are on. */
import type { DatabaseSync } from "node:sqlite";

export function diagnoseContactPhones(db: DatabaseSync): void {
  try {
    const count = db
      .prepare(
        `SELECT count(*) AS total,
           count(nullif(phone, '')) AS phones,
           count(nullif(phone_normalized, '')) AS filled,
           count(*) FILTER (WHERE phone_normalized = '') AS empty
         FROM contacts`,
      )
      .get();
    console.debug(
      `[diag] contacts table: total=${count?.total}, with phone (non-null & non-empty)=${count?.phones}, phone_normalized populated (non-null & non-empty)=${count?.filled}, phone_normalized = '' (empty string)=${count?.empty}`,
    );

    const sample = db
      .prepare(
        "SELECT id, phone, phone_normalized FROM contacts WHERE phone <> '' ORDER BY id LIMIT 5",
      )
      .all();
    for (const { id, phone, phone_normalized: digits } of sample) {
      const digitsText = digits === null ? "(NULL)" : digits === "" ? "''" : `"${digits}"`;
      console.debug(`  id=${id} phone="${phone}" phone_normalized=${digitsText}`);
    }
    if (sample.length === 0) console.debug("[diag] no contacts with a phone found");

    const digits = process.env.HALVERY_DIAG_PHONE?.replace(/\D/g, "") || "5550100199";
    const contacts = db
      .prepare(
        `SELECT id, first_name, last_name, phone, phone_normalized FROM contacts
         WHERE instr(phone_normalized, ?) OR instr(phone, ?)`,
      )
      .all(digits, digits.slice(-7));
    console.debug(`[diag] phone probe ("${digits}"): ${contacts.length} row(s)`, contacts);

    const hits = db
      .prepare(
        `SELECT id, first_name, last_name, phone, phone_normalized FROM contacts
         WHERE instr(phone_normalized, ?) LIMIT 5`,
      )
      .all(digits);
    console.debug(
      `[diag] live search probe (phone_normalized LIKE '%${digits}%'): ${hits.length} hit(s)`,
      hits,
    );
  } catch (error) {
    console.error("[diag] contacts diagnostic snapshot FAILED:", error);
  }
}

export function auditRecentOutboundSms(db: DatabaseSync): void {
  try {
    const texts = db
      .prepare(
        `SELECT m.sent_at, m.to_number, m.contact_id, m.body, c.id AS known,
           trim(coalesce(c.first_name, '') || ' ' || coalesce(c.last_name, '')) AS name
         FROM sms_messages m LEFT JOIN contacts c ON c.id = m.contact_id
         WHERE m.direction = 'outbound' AND datetime(m.sent_at) >= datetime('now', '-2 days')
         ORDER BY m.sent_at DESC LIMIT 100`,
      )
      .all();
    if (texts.length === 0) return;
    console.debug("[audit] outbound SMS sent in the last 2 days (most-recent first, max 100):");
    for (const text of texts) {
      const name = text.known === null ? "no contact" : text.name || "no name";
      const body = String(text.body).replace(/\s+/g, " ");
      const preview = body.length > 80 ? `${body.slice(0, 80)}…` : body;
      console.debug(
        `  ${text.sent_at} to=${text.to_number} contact_id=${text.contact_id} (${name}) ${preview}`,
      );
    }
  } catch (error) {
    console.error("[audit] outbound SMS audit query FAILED:", error);
  }
}
