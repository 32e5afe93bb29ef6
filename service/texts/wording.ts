/** Fills in the placeholders of texts, and adds the opt-out words. */
import type { SmsMessage } from "../../domain/api/texts.ts";
import { fillTemplateVariables, templateContactOf } from "../../domain/placeholders.ts";
import { accountCurrency } from "../billing/settings.ts";
import { loadContact } from "../contacts/contacts.ts";
import { accountCountry } from "../core/settings/country.ts";
import type { Db } from "../core/store/sqlite.ts";

interface Profile {
  display_name: string | null;
  sms_optout_append_enabled: number;
  sms_optout_append_mode: string;
  sms_optout_disclosure_text: string | null;
}

const profileOf = (db: Db) => db.get<Profile>("SELECT * FROM users") as Profile;

/** Only texts of a bulk send have placeholders. In a text to one person, they are ordinary words. */
export function fillText(db: Db, { id, body, contact_id }: SmsMessage): string {
  const { template } = db.get("SELECT template FROM sms_messages WHERE id = ?", id) as {
    template: string | null;
  };
  return template && contact_id ? fillTemplate(db, template, contact_id) : body;
}

export function fillTemplate(db: Db, template: string, contactId: string): string {
  const contact = templateContactOf(loadContact(db, contactId));
  const options = {
    my_name: profileOf(db).display_name,
    currency: accountCurrency(db),
    country: accountCountry(db),
  };
  const text = fillTemplateVariables(template, contact, options);
  return withOptOutWords(db, text, `c:${contactId}`);
}

export function withOptOutWords(db: Db, body: string, threadKey: string): string {
  const profile = profileOf(db);
  if (!profile.sms_optout_append_enabled) return body;
  const isKnown = db.get(
    `SELECT id FROM sms_messages
     WHERE thread_key = ? AND direction = 'outbound' AND twilio_sid IS NOT NULL LIMIT 1`,
    threadKey,
  );
  if (isKnown && profile.sms_optout_append_mode !== "every") return body;
  return `${body} ${profile.sms_optout_disclosure_text?.trim() || "Reply STOP to opt out"}`.trim();
}
