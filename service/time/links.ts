/** The contact, company and deal that a time entry is for. */
import { checkLinks } from "../core/records/links.ts";
import type { Tx } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";

export interface Links {
  contact_id: string | null;
  company_id: string | null;
  deal_id: string | null;
}

/**
 * Takes the contact and company from the deal, and a missing company from the contact, so that the hours count for all
 * of them. Former links may name a deleted record.
 */
export function resolveLinks(tx: Tx, given: Partial<Links>, before?: Links): Links {
  const isNew = ([name, id]: [string, unknown]) => id !== before?.[name as keyof Links];
  checkLinks(tx, Object.fromEntries(Object.entries(given).filter(isNew)));

  return withLinksOf(tx, {
    contact_id: null,
    company_id: null,
    deal_id: null,
    ...before,
    ...given,
  });
}

/** Adds the contact and company of the deal, and the company of the contact. */
export function withLinksOf(db: Db, own: Links): Links {
  const deal = db.get<Links>("SELECT contact_id, company_id FROM deals WHERE id = ?", own.deal_id);
  const contact_id = deal?.contact_id ?? own.contact_id;
  const contact = db.get<Links>("SELECT company_id FROM contacts WHERE id = ?", contact_id);
  const company_id = deal?.company_id ?? own.company_id ?? contact?.company_id ?? null;
  return { contact_id, company_id, deal_id: own.deal_id };
}
