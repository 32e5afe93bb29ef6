/**
 * What is mailed to signers: the invitation, reminders, and the signed copy. The text is made first, since that takes its
 * time; `write` then puts the mail down in the transaction that makes it necessary. What became of it is in `mailed.ts`.
 */
import { MOST_HOSTED } from "../../domain/api/billing/documents.ts";
import { shopOf } from "../billing/shop.ts";
import { assertFewHosted, presentSender, writeToCustomer } from "../email/customers.ts";
import type { KeptFile } from "../email/kept-files.ts";
import { publicAddress } from "../ground/http/public-address.ts";
import { bodyOf } from "../ground/mail/mail.ts";
import { Refusal, refuse } from "../ground/refusal.ts";
import type { Service } from "../ground/service.ts";
import { type Account, insert, type Tx } from "../ground/store/account.ts";
import { lastDay } from "./last-day.ts";
import { signingAddress } from "./links.ts";
import { atPresentAddress } from "./people.ts";
import { note, type RequestRow, type SignerRow } from "./rows.ts";

export type LetterKind = "invitation" | "reminder" | "copy";
type To = Pick<SignerRow, "id" | "name" | "email" | "is_sender" | "contact_id" | "link_key">;
type About = Pick<
  RequestRow,
  "id" | "title" | "message" | "send_via" | "from_email" | "expires_at"
>;

/** Puts the mail down; answers its id, or nothing where nobody would take it. The history then says why. */
export type Write = (tx: Tx, files?: KeptFile[]) => string | undefined;

/** Nobody gets a link that opens nothing where they are. */
export const canInvite = (service: Service): boolean => publicAddress(service) !== null;

export async function letterTo(
  service: Service,
  account: Account,
  kind: LetterKind,
  request: About,
  to: To,
): Promise<Write> {
  const shop = shopOf(service, account).name;
  const { subject, text, hasLink } = wordsFor(kind, request, to, shop, lastDay(account, request));
  const url = signingAddress(service, account.id, to);
  const body = await bodyOf({ text, ...(hasLink && { link: { label: "Read and sign", url } }) });
  return (tx, files) => {
    try {
      if (!to.email) throw refuse("CONFLICT", `${to.name} has no email address.`);
      const from = presentSender(service, tx, request);
      assertFewHosted(service, tx, from, { table: "signing_mails", most: MOST_HOSTED.signing });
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
      note(tx, request.id, "email_failed", {
        signer_id: to.id,
        who: to.name,
        detail: error.message,
      });
      return undefined;
    }
  };
}

/** To where they are reached by now. */
export const lettersTo = (
  service: Service,
  account: Account,
  kind: LetterKind,
  request: About,
  signers: SignerRow[],
): Promise<{ signer: SignerRow; write: Write }[]> =>
  Promise.all(
    signers.map(async (one) => {
      const signer = atPresentAddress(account, one);
      return { signer, write: await letterTo(service, account, kind, request, signer) };
    }),
  );

function wordsFor(
  kind: LetterKind,
  { title, message }: About,
  to: To,
  shop: string,
  until: string,
) {
  const hello = `Hi ${to.name},`;
  if (kind === "copy") {
    const text = [hello, `Everybody has signed “${title}”. The signed copy is attached.`, shop];
    return { subject: `Signed: ${title}`, text, hasLink: false };
  }
  const asks = to.is_sender
    ? `It is your turn to sign “${title}”.`
    : `${shop} asks you to read and sign “${title}”.`;
  const own = to.is_sender ? [] : (message?.split(/\n+/) ?? []);
  const foot = `It can be signed until ${until}. The link signs as you, so keep it to yourself.`;
  return {
    subject: `${kind === "reminder" ? "Reminder: please" : "Please"} sign ${title}`,
    text: [hello, asks, ...own, foot],
    hasLink: true,
  };
}
