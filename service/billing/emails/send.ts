/** Emails a document to its customer, with its PDF and, if customers can reach the service, its public link. */
import { z } from "zod";
import { MAX_HOSTED_PER_DAY, type SendReply } from "../../../domain/api/billing/documents.ts";
import type { EmailAddress } from "../../../domain/api/email.ts";
import { isEmailAddress } from "../../../domain/email-text.ts";
import type { Paper } from "../../../domain/paper.ts";
import { pdfName } from "../../../domain/papers.ts";
import { line, prose, text } from "../../core/http/read.ts";
import { refuse, refuseField } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import type { Account, Tx } from "../../core/store/account.ts";
import type { About } from "../../core/store/messages.ts";
import { runOnce } from "../../core/store/once.ts";
import { writeWhenFree } from "../../core/store/wait-until-free.ts";
import { assertFewHosted, type ChosenSender, writeToCustomer } from "../../email/customers.ts";
import { keepFile } from "../../email/kept-files.ts";
import { waitUntilSent } from "../../email/sending.ts";
import { customerOf } from "../customers.ts";
import { linkForEmail } from "../links.ts";
import { billedDocument, type DocumentKind, documentPdf, paperOf } from "../papers.ts";
import type { BilledTo } from "../rows.ts";
import { createProfile } from "../setup/profiles.ts";
import { billingAddresses } from "./billing-addresses.ts";
import { emailBody } from "./email-body.ts";
import {
  cancelAutomaticEmails,
  type EmailedDocument,
  linkEmail,
  markSent,
  refusedRecipients,
} from "./outcomes.ts";
import { emailTextFor } from "./texts.ts";

export const sendBody = z.object({
  request_id: text(100).optional(),
  to: line(2_000),
  send_via: z.enum(["smtp", "resend", "halvery"]).nullish(),
  from_email: line(200),
  subject: line(200),
  message: prose(4_000),
  attach_pdf: z.boolean().default(true),
  sent_at: text(40).nullish(),
  is_billing_email: z.literal(true).optional(),
});

/** Waits until a mail server has taken the email. */
export async function sendDocument(
  service: Service,
  account: Account,
  document: DocumentKind,
  id: string,
  body: z.output<typeof sendBody>,
): Promise<SendReply> {
  const {
    request_id,
    subject,
    message,
    attach_pdf = true,
    sent_at,
    is_billing_email,
    ...from
  } = body;
  const to = body.to ? readAddresses(body.to) : undefined;
  if (is_billing_email && to?.length !== 1) {
    throw refuseField("to", "has to be a single address to become the billing email");
  }
  assertSendable(account, document, id);
  const defaults = emailTextFor(account, document, id);
  const { write, problem } = await prepareEmail(service, account, {
    emailedDocument: { document, id, kind: "document" },
    subject: subject ?? defaults.subject,
    message: message ?? defaults.message,
    to,
    from,
    attach_pdf,
  });
  const email = await writeWhenFree(account, (tx) => {
    assertSendable(tx, document, id);
    return runOnce(tx, request_id && `send ${request_id}`, () => {
      cancelAutomaticEmails(tx, document, id);
      if (sent_at !== undefined) assertNotSentSince(tx, document, id, sent_at);
      return { id: write(tx) };
    });
  });
  await waitUntilSent(service, account, email.id);
  account.write((tx) => {
    markSent(tx, email.id);
    // Only now, because a mail server refuses many addresses that are mistyped.
    if (is_billing_email) storeBillingEmail(tx, billedDocument(tx, document, id), to?.[0]?.email);
  });
  const refused = refusedRecipients(account, email.id)?.send_error ?? null;
  return { pdf_problem: [problem, refused].filter(Boolean).join(" ") || null };
}

function storeBillingEmail(tx: Tx, billed: BilledTo, billing_email?: string): void {
  const { contact_id, company_id } = billed;
  if (customerOf(tx, billed)) createProfile(tx, { contact_id, company_id, billing_email });
}

/** Refuses if somebody else has sent the document since the user opened it. */
function assertNotSentSince(tx: Tx, document: DocumentKind, id: string, seen: string | null): void {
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

interface EmailInput {
  emailedDocument: EmailedDocument;
  subject: string;
  message: string;
  /** The customer's billing address if left out. */
  to?: EmailAddress[];
  from?: ChosenSender;
  attach_pdf?: boolean;
  /** Given for automatic emails, which are checked again right before they are sent. */
  about?: About;
  /** Replaces the paper and PDF of the document itself. */
  paper?: { paper: Paper; pdf: { pdf?: Uint8Array; problem: string | null } };
}

/** Builds the email, which takes time. `write` then queues it, in the transaction that makes it necessary. */
export async function prepareEmail(
  service: Service,
  account: Account,
  { emailedDocument, subject, message, to, from, attach_pdf = true, about, ...other }: EmailInput,
): Promise<{ problem: string | null; write: (tx: Tx) => string }> {
  const { document, id } = emailedDocument;
  const paper = other.paper?.paper ?? paperOf(account, document, id);
  const result =
    other.paper?.pdf ?? (attach_pdf && (await documentPdf(service, account, document, id)));
  const { pdf, problem = null } = result || {};
  const file = { filename: pdfName(paper), content_type: "application/pdf" };
  const files = pdf ? [await keepFile(account, { ...file, content: pdf })] : [];
  const url =
    document === "credit_note" || emailedDocument.kind === "receipt"
      ? null
      : await writeWhenFree(account, (tx) => linkForEmail(service, tx, document, id));
  const label = `View the ${document}`;
  const body = await emailBody({ message, paper, link: url ? { label, url } : null });

  return {
    problem,
    write(tx) {
      const billed = billedDocument(tx, document, id);
      const recipients = to ?? billingAddresses(tx, document, billed);
      const { contact_id } = billed;
      const email = { to: recipients, subject, body, files, from, contact_id, about };
      assertFewHosted(service, tx, from ?? {}, {
        table: "document_mails",
        most: MAX_HOSTED_PER_DAY.billing,
      });
      const messageId = writeToCustomer(service, tx, email);
      linkEmail(tx, messageId, emailedDocument);
      return messageId;
    },
  };
}

const MAX_RECIPIENTS = 20;

function readAddresses(typed: string): EmailAddress[] {
  const all = typed
    .split(/[,;\n]/)
    .map((email) => email.trim())
    .filter(Boolean);
  const wrong = all.find((email) => !isEmailAddress(email));
  if (wrong) throw refuseField("to", `holds “${wrong}”, which is no e-mail address`);
  if (all.length > MAX_RECIPIENTS)
    throw refuseField("to", `names more than ${MAX_RECIPIENTS} people`);
  return [...new Set(all)].map((email) => ({ email }));
}

function assertSendable(db: Account | Tx, document: DocumentKind, id: string): void {
  const { number, status } = billedDocument(db, document, id);
  const name = document.replace("_", " ");
  if (!number) throw refuse("CONFLICT", `Issue this ${name} before you send it.`);
  if (status === "void")
    throw refuse("CONFLICT", "This is void, so nobody has to get it any more.");
}
