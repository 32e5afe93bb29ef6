/** Finds the email addresses to which the documents of a customer go. */
import type { EmailAddress } from "../../../domain/api/email.ts";
import { contactName } from "../../../domain/rows/sql.ts";
import { refuse } from "../../core/refusal.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { customerOf } from "../customers.ts";
import type { DocumentKind } from "../papers.ts";
import type { DocumentFields, StoredInvoice } from "../rows.ts";

type Billed = DocumentFields & Partial<Pick<StoredInvoice, "first_invoice_id">>;

/** Refuses if there is no address. */
export function billingAddresses(db: Db, document: DocumentKind, billed: Billed): EmailAddress[] {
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
 * sent the document, and repeated invoices to that of the first one.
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
    db.get<{ to_json: string }>(
      `SELECT m.to_json FROM document_mails d JOIN email_messages m ON m.id = d.message_id
     WHERE d.${document === "quote" ? "quote" : "invoice"}_id IN (?, ?)
       AND d.kind = 'document' AND d.state = 'sent' AND d.deleted_at IS NULL
     ORDER BY d.created_at LIMIT 1`,
      billed.id,
      billed.first_invoice_id ?? null,
    );
  return first && (JSON.parse(first.to_json) as EmailAddress[]);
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
