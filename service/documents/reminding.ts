/** Sends reminders, or a text with the link, when the user asks for it. */
import { smsPhoneOf } from "../../domain/phone.ts";
import { shopOf } from "../billing/shop.ts";
import { contactById } from "../contacts/contacts.ts";
import { publicAddress } from "../core/http/public-address.ts";
import { refuse } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import type { Account } from "../core/store/account.ts";
import { writeText } from "../texts/composing.ts";
import { sendNow } from "../texts/sending.ts";
import { textById } from "../texts/texts.ts";
import { cancelEmails, markNotified, waitForEmail } from "./email-outcomes.ts";
import { prepareEmails } from "./emails.ts";
import { lastDay } from "./last-day.ts";
import { signingAddress } from "./links.ts";
import { correctEmail } from "./people.ts";
import { addEvent, requestById, signerById, signersInTurn, signersOf } from "./rows.ts";
import { assertTurn } from "./signing.ts";

const NO_PUBLIC_ADDRESS =
  "Links to this program open only on this computer, so nobody can be invited from here. Let them sign here, or have it run under a public address.";

interface ReminderInput {
  id: string;
  /** Without an id, all signers whose turn it is. */
  signer_id?: string;
  /** Replaces the signer's address. */
  email?: string;
}

/** Refuses if no email could be sent. If only some have failed, the document's page shows them. */
export async function remind(
  service: Service,
  account: Account,
  { id, signer_id, email }: ReminderInput,
): Promise<void> {
  if (!publicAddress(service)) throw refuse("CONFLICT", NO_PUBLIC_ADDRESS);
  const request = requestById(account, id);
  const turns = signersInTurn(request, signersOf(account, id), account.now().toISOString());
  const due = turns.filter((signer) => !signer_id || signer.id === signer_id);
  if (due.length === 0) throw refuse("CONFLICT", "Nobody has to be reminded at the moment.");
  const signers =
    signer_id && email ? due.map((signer) => correctEmail(account, signer, email)) : due;
  const emails = await prepareEmails(service, account, "reminder", request, signers);
  const messageIds = account.write((tx) =>
    emails.map(({ signer, write }) => {
      assertTurn(tx, signer);
      // Otherwise the signer would also get the earlier email, which is still being tried.
      if (!cancelEmails(tx, "signer_id", signer.id)) {
        throw refuse("CONFLICT", `An email to ${signer.name} is being sent just now.`);
      }
      return write(tx);
    }),
  );
  const refusals = await Promise.all(
    messageIds.map((id) =>
      id ? waitForEmail(service, account, id) : refuse("MAIL_NOT_SENT", "The email was not sent."),
    ),
  );
  const [refusal] = refusals;
  if (refusal && refusals.every(Boolean)) throw refusal;
}

interface TextInput {
  id: string;
  signer_id: string;
  phone?: string;
}

export async function textLink(
  service: Service,
  account: Account,
  { id, signer_id, phone }: TextInput,
): Promise<void> {
  if (!publicAddress(service)) throw refuse("CONFLICT", NO_PUBLIC_ADDRESS);
  const signer = signerById(account, id, signer_id);
  const { contact_id } = signer;
  const to = phone ?? (contact_id && smsPhoneOf(contactById(account, contact_id)));
  if (!to) throw refuse("CONFLICT", `There is no phone number of ${signer.name}.`);
  const request = requestById(account, id);
  const asks = `${shopOf(service, account).name} asks you to read and sign “${request.title}”`;
  const url = signingAddress(service, account.id, signer);
  const body = `${asks} by ${lastDay(account, request)}: ${url}`;
  const textId = account.write((tx) => {
    assertTurn(tx, signer);
    return writeText(tx, { to, body, contact_id });
  });
  if (textById(account, textId).status === "sending") await sendNow(service, account, textId);
  const { twilio_sid, error_message, problem_code } = textById(account, textId);
  if (!twilio_sid) {
    throw refuse(problem_code ?? "CONFLICT", error_message ?? "The text was not sent.");
  }
  account.write((tx) => {
    addEvent(tx, id, "texted", { signer_id, who: signer.name });
    markNotified(tx, id, signer_id);
  });
}
