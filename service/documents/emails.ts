/**
 * Emails to signers: the invitation, reminders, and the signed copy. The text is built first, because that takes time.
 * `write` then queues the email within a transaction.
 */
import { MAX_HOSTED_PER_DAY } from "../../domain/api/billing/documents.ts";
import { shopOf } from "../billing/shop.ts";
import { publicAddress } from "../core/http/public-address.ts";
import { bodyOf } from "../core/mail/mail.ts";
import { Refusal, refuse } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import { type Account, insert, type Tx } from "../core/store/account.ts";
import { assertFewHosted, presentSender, writeToCustomer } from "../email/customers.ts";
import type { KeptFile } from "../email/kept-files.ts";
import { lastDay } from "./last-day.ts";
import { signingAddress } from "./links.ts";
import { withPresentEmail } from "./people.ts";
import { addEvent, type RequestRow, type SignerRow } from "./rows.ts";

export type EmailKind = "invitation" | "reminder" | "copy";
type Recipient = Pick<SignerRow, "id" | "name" | "email" | "is_sender" | "contact_id" | "link_key">;
type EmailedRequest = Pick<
  RequestRow,
  "id" | "title" | "message" | "send_via" | "from_email" | "expires_at"
>;

/** Queues the email and returns its id. Returns nothing if it can't be sent; the document's history then says why. */
export type WriteEmail = (tx: Tx, files?: KeptFile[]) => string | undefined;

/** False if links to this service open only on its own computer or network. */
export const canInvite = (service: Service): boolean => publicAddress(service) !== null;

export async function prepareEmail(
  service: Service,
  account: Account,
  kind: EmailKind,
  request: EmailedRequest,
  to: Recipient,
): Promise<WriteEmail> {
  const shop = shopOf(service, account).name;
  const { subject, text, hasLink } = emailText(kind, request, to, shop, lastDay(account, request));
  const url = signingAddress(service, account.id, to);
  const body = await bodyOf({ text, ...(hasLink && { link: { label: "Read and sign", url } }) });
  return (tx, files) => {
    try {
      if (!to.email) throw refuse("CONFLICT", `${to.name} has no email address.`);
      const from = presentSender(service, tx, request);
      assertFewHosted(service, tx, from, {
        table: "signing_mails",
        most: MAX_HOSTED_PER_DAY.signing,
      });
      const message_id = writeToCustomer(service, tx, {
        to: [{ email: to.email, name: to.name }],
        subject: subject.replace(/\s+/g, " ").trim(),
        body,
        files,
        contact_id: to.contact_id,
        from,
      });
      insert(tx, "signing_mails", { request_id: request.id, signer_id: to.id, message_id, kind });
      return message_id;
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      addEvent(tx, request.id, "email_failed", {
        signer_id: to.id,
        who: to.name,
        detail: error.message,
      });
      return undefined;
    }
  };
}

/** Uses the signers' present addresses. */
export const prepareEmails = (
  service: Service,
  account: Account,
  kind: EmailKind,
  request: EmailedRequest,
  signers: SignerRow[],
): Promise<{ signer: SignerRow; write: WriteEmail }[]> =>
  Promise.all(
    signers.map(async (stored) => {
      const signer = withPresentEmail(account, stored);
      return { signer, write: await prepareEmail(service, account, kind, request, signer) };
    }),
  );

function emailText(
  kind: EmailKind,
  { title, message }: EmailedRequest,
  to: Recipient,
  shop: string,
  until: string,
) {
  const greeting = `Hi ${to.name},`;
  if (kind === "copy") {
    const text = [greeting, `Everybody has signed “${title}”. The signed copy is attached.`, shop];
    return { subject: `Signed: ${title}`, text, hasLink: false };
  }
  const request = to.is_sender
    ? `It is your turn to sign “${title}”.`
    : `${shop} asks you to read and sign “${title}”.`;
  const messageLines = to.is_sender ? [] : (message?.split(/\n+/) ?? []);
  const footer = `It can be signed until ${until}. The link signs as you, so keep it to yourself.`;
  return {
    subject: `${kind === "reminder" ? "Reminder: please" : "Please"} sign ${title}`,
    text: [greeting, request, ...messageLines, footer],
    hasLink: true,
  };
}
