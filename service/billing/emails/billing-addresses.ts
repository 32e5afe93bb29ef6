/** Finds the email addresses to which the documents of a customer go. */
import type { EmailAddress } from "../../../domain/api/email.ts";
import { contactName } from "../../../domain/rows/sql.ts";
import { findContact } from "../../contacts/contacts.ts";
import { refuse } from "../../core/refusal.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { customerOf } from "../customers.ts";
import type { DocumentKind } from "../papers.ts";
import type { BilledTo, DocumentFields } from "../rows.ts";
import { profileOf } from "../setup/profiles.ts";

/** What says to whom a document goes. */
export interface Billed extends BilledTo {
  id: string;
  first_invoice_id?: string | null;
}

/** Refuses if there is no address. */
export function billingAddresses(
  db: Db,
  document: DocumentKind,
  billed: Billed & Pick<DocumentFields, "customer">,
): EmailAddress[] {
  const found = findBillingAddresses(db, document, billed);
  if (found) return found;
  const { name } = billed.customer;
  if (!customerOf(db, billed) && (billed.contact_id || billed.company_id)) {
    throw refuse("CONFLICT", `${name} was deleted, so nothing is sent to them by itself.`);
  }
  throw refuse(
    "CONFLICT",
    `There is no e-mail address of ${name}. Store one on their page, under Billing → Billing details.`,
  );
}

/**
 * Companies often have no email address. Their reminders and receipts go to the address to which the user has first
 * sent the document, and repeated invoices to that of the first one. An address that came from the customer's page, or
 * was removed there since, gets nothing any more.
 */
export function findBillingAddresses(
  db: Db,
  document: DocumentKind,
  billed: Billed,
): EmailAddress[] | undefined {
  const customer = customerOf(db, billed);
  if (customer?.email) return [{ email: customer.email, name: customer.name }];
  // Deleted customers get no more emails.
  const first =
    customer &&
    db.get<{ typed: string }>(
      `SELECT json_group_array(json(r.value)) AS typed
     FROM document_mails d JOIN email_messages m ON m.id = d.message_id, json_each(m.to_json) r
     WHERE d.${document === "quote" ? "quote" : "invoice"}_id IN (?, ?)
       AND d.kind = 'document' AND d.state = 'sent' AND d.deleted_at IS NULL
       -- Typed addresses have no name.
       AND r.value ->> 'name' IS NULL
       AND NOT EXISTS (
         SELECT 1 FROM removed_addresses x LEFT JOIN contacts c ON c.id = x.contact_id
         WHERE (x.contact_id IN (?, m.contact_id) OR x.company_id = ?) AND coalesce(c.email, '') = ''
           AND lower(x.email) = lower(r.value ->> 'email') AND x.created_at >= d.created_at)
     GROUP BY d.id ORDER BY d.created_at LIMIT 1`,
      billed.id,
      billed.first_invoice_id ?? null,
      billed.contact_id,
      billed.company_id,
    );
  return first && (JSON.parse(first.typed) as EmailAddress[]);
}

/** Returns the customer's own address and their billing email, or undefined if the customer was deleted. */
export function storedAddresses(db: Db, billed: BilledTo): string[] | undefined {
  if (!customerOf(db, billed)) return undefined;
  const addresses = [
    profileOf(db, billed)?.billing_email,
    findContact(db, billed.contact_id)?.email,
  ];
  return addresses.filter((email) => typeof email === "string");
}

const MAX_SUGGESTED = 5;

/** Returns people of the company, those first to whom the user has talked last. */
export const peopleOf = (db: Db, companyId: string): EmailAddress[] =>
  db.all<{ email: string; name: string }>(
    `SELECT email, ${contactName("c")} AS name FROM contacts c
     WHERE company_id = ? AND email <> '' AND deleted_at IS NULL
     ORDER BY coalesce(last_contacted_at, '') DESC, created_at LIMIT ?`,
    companyId,
    MAX_SUGGESTED,
  );
