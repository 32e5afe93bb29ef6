/** Mails a document to its customer, with its PDF and, where customers reach the service, the link to it. */
import { z } from "zod";
import { MOST_HOSTED, type SendReply } from "../../../domain/api/billing/documents.ts";
import type { EmailAddress } from "../../../domain/api/email.ts";
import { isEmailAddress } from "../../../domain/email-text.ts";
import type { Paper } from "../../../domain/paper.ts";
import { pdfName } from "../../../domain/papers.ts";
import { assertFewHosted, type ChosenSender, writeToCustomer } from "../../email/customers.ts";
import { keepFile } from "../../email/kept-files.ts";
import { sent } from "../../email/sending.ts";
import { line, prose, text } from "../../ground/http/read.ts";
import { faulty, refuse } from "../../ground/refusal.ts";
import type { Service } from "../../ground/service.ts";
import type { Account, Tx } from "../../ground/store/account.ts";
import type { About } from "../../ground/store/messages.ts";
import { once } from "../../ground/store/once.ts";
import { writeUnlocked } from "../../ground/store/unlocked.ts";
import { customerOf } from "../customers.ts";
import { linkInMail } from "../links.ts";
import { billedBy, documentPdf, type Kind, paperOf } from "../papers.ts";
import { letterOf } from "./letter.ts";
import { type Brought, noteMail, noteSent, refusedOf, takeBackAutomatic } from "./noted.ts";
import { letterFor } from "./wording.ts";

export const sendBody = z.object({
  request_id: text(100).optional(),
  to: line(2_000),
  send_via: z.enum(["smtp", "resend", "halvery"]).nullish(),
  from_email: line(200),
  subject: line(200),
  message: prose(4_000),
  attach_pdf: z.boolean().default(true),
  sent_at: text(40).nullish(),
});

/** Resolves once a server has taken it. */
export async function sendDocument(
  service: Service,
  account: Account,
  document: Kind,
  id: string,
  body: z.output<typeof sendBody>,
): Promise<SendReply> {
  const { request_id, to, subject, message, attach_pdf = true, sent_at, ...from } = body;
  assertSendable(account, document, id);
  const usual = letterFor(account, document, id);
  const { write, problem } = await prepare(service, account, {
    brought: { document, id, kind: "document" },
    subject: subject ?? usual.subject,
    message: message ?? usual.message,
    to: to ? addressesIn(to) : undefined,
    from,
    attach_pdf,
  });
  const mail = await writeUnlocked(account, (tx) => {
    assertSendable(tx, document, id);
    return once(tx, request_id && `send ${request_id}`, () => {
      takeBackAutomatic(tx, document, id);
      if (sent_at !== undefined) assertNotSentSince(tx, document, id, sent_at);
      return { id: write(tx) };
    });
  });
  await sent(service, account, mail.id);
  account.write((tx) => noteSent(tx, mail.id));
  const refused = refusedOf(account, mail.id)?.send_error ?? null;
  return { pdf_problem: [problem, refused].filter(Boolean).join(" ") || null };
}

/** Of two who have it open, one has sent it already. */
function assertNotSentSince(tx: Tx, document: Kind, id: string, seen: string | null): void {
  const last = tx.get<{ sent_at: string | null }>(
    `SELECT max(d.created_at) AS sent_at FROM document_mails d
     JOIN email_messages m ON m.id = d.message_id AND m.folder <> 'outbox-failed'
     WHERE d.${document}_id = ? AND d.kind = 'document' AND d.deleted_at IS NULL`,
    id,
  );
  if (!last?.sent_at || last.sent_at <= (seen ?? "")) return;
  const message =
    "Somebody else has sent this meanwhile. Send it again if the customer should get it twice.";
  throw refuse("CHANGED", message, { present: last });
}

interface Letter {
  brought: Brought;
  subject: string;
  message: string;
  /** Left out, it is the customer's billing address. */
  to?: EmailAddress[];
  from?: ChosenSender;
  attach_pdf?: boolean;
  /** For what goes out by itself. */
  about?: About;
  /** Where it isn't that of the document itself. */
  paper?: { paper: Paper; pdf: { pdf?: Uint8Array; problem: string | null } };
}

/** What takes its time. `write` then puts the mail down in one transaction with whatever it belongs to. */
export async function prepare(
  service: Service,
  account: Account,
  { brought, subject, message, to, from, attach_pdf = true, about, ...other }: Letter,
): Promise<{ problem: string | null; write: (tx: Tx) => string }> {
  const { document, id } = brought;
  const paper = other.paper?.paper ?? paperOf(account, document, id);
  const made =
    other.paper?.pdf ?? (attach_pdf && (await documentPdf(service, account, document, id)));
  const { pdf, problem = null } = made || {};
  const file = { filename: pdfName(paper), content_type: "application/pdf" };
  const files = pdf ? [await keepFile(account, { ...file, content: pdf })] : [];
  const url =
    document === "credit_note" || brought.kind === "receipt"
      ? null
      : await writeUnlocked(account, (tx) => linkInMail(service, tx, document, id));
  const label = `View the ${document}`;
  const body = await letterOf({ message, paper, link: url ? { label, url } : null });

  return {
    problem,
    write(tx) {
      const billed = billedBy(tx, document, id);
      const recipients = to ?? billingAddresses(tx, document, billed);
      const { contact_id } = billed;
      const mail = { to: recipients, subject, body, files, from, contact_id, about };
      assertFewHosted(service, tx, from ?? {}, {
        table: "document_mails",
        most: MOST_HOSTED.billing,
      });
      const messageId = writeToCustomer(service, tx, mail);
      noteMail(tx, messageId, brought);
      return messageId;
    },
  };
}

/**
 * Companies often have none: their reminders and receipts then go where the user first sent the document itself, and
 * what repeats goes where the first of its kind went.
 */
function billingAddresses(
  tx: Tx,
  document: Kind,
  billed: ReturnType<typeof billedBy>,
): EmailAddress[] {
  const customer = customerOf(tx, billed);
  if (customer?.email) return [{ email: customer.email, name: customer.name }];
  // Who was deleted is written to no more.
  const first =
    customer &&
    tx.get<{ to_json: string }>(
      `SELECT m.to_json FROM document_mails d JOIN email_messages m ON m.id = d.message_id
     WHERE d.${document === "quote" ? "quote" : "invoice"}_id
         IN (?1, (SELECT invoice_id FROM invoice_schedules WHERE id = ?2))
       AND d.kind = 'document' AND d.state = 'sent' AND d.deleted_at IS NULL
     ORDER BY d.created_at LIMIT 1`,
      billed.id,
      tx.by?.id ?? null,
    );
  if (first) return JSON.parse(first.to_json) as EmailAddress[];
  const { name } = billed.customer;
  if (!customer && (billed.contact_id || billed.company_id)) {
    throw refuse("CONFLICT", `${name} was deleted, so nothing is sent to them by itself.`);
  }
  throw refuse("CONFLICT", `There is no e-mail address of ${name}.`);
}

const MOST_ADDRESSES = 20;

function addressesIn(typed: string): EmailAddress[] {
  const all = typed
    .split(/[,;\n]/)
    .map((one) => one.trim())
    .filter(Boolean);
  const wrong = all.find((one) => !isEmailAddress(one));
  if (wrong) throw faulty("to", `holds “${wrong}”, which is no e-mail address`);
  if (all.length > MOST_ADDRESSES) throw faulty("to", `names more than ${MOST_ADDRESSES} people`);
  return [...new Set(all)].map((email) => ({ email }));
}

function assertSendable(db: Account | Tx, document: Kind, id: string): void {
  const { number, status } = billedBy(db, document, id);
  const name = document.replace("_", " ");
  if (!number) throw refuse("CONFLICT", `Issue this ${name} before you send it.`);
  if (status === "void")
    throw refuse("CONFLICT", "This is void, so nobody has to get it any more.");
}
