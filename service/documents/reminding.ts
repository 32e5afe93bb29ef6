/** When the user reminds signers, or texts one the link. */
import { smsPhoneOf } from "../../domain/phone.ts";
import { shopOf } from "../billing/shop.ts";
import { contactById } from "../contacts/contacts.ts";
import { publicAddress } from "../ground/http/public-address.ts";
import { refuse } from "../ground/refusal.ts";
import type { Service } from "../ground/service.ts";
import type { Account } from "../ground/store/account.ts";
import { writeText } from "../texts/composing.ts";
import { sendNow } from "../texts/sending.ts";
import { textById } from "../texts/texts.ts";
import { lastDay } from "./last-day.ts";
import { lettersTo } from "./letters.ts";
import { signingAddress } from "./links.ts";
import { mailed, reached, takeBackMails } from "./mailed.ts";
import { putRight } from "./people.ts";
import { inTurn, note, requestById, signerById, signersOf } from "./rows.ts";
import { assertTurn } from "./signing.ts";

const NOT_REACHED =
  "Links to this program open only on this computer, so nobody can be invited from here. Let them sign here, or have it run under a public address.";

interface Reminding {
  id: string;
  /** Left out, all whose turn it is. */
  signer_id?: string;
  /** Where this signer is reached instead. */
  email?: string;
}

/** Refuses when no mail is taken. Of several, the document's page says whom none has reached. */
export async function remind(
  service: Service,
  account: Account,
  { id, signer_id, email }: Reminding,
): Promise<void> {
  if (!publicAddress(service)) throw refuse("CONFLICT", NOT_REACHED);
  const request = requestById(account, id);
  const turns = inTurn(request, signersOf(account, id), account.now().toISOString());
  const due = turns.filter((one) => !signer_id || one.id === signer_id);
  if (due.length === 0) throw refuse("CONFLICT", "Nobody has to be reminded at the moment.");
  const there = signer_id && email ? due.map((one) => putRight(account, one, email)) : due;
  const letters = await lettersTo(service, account, "reminder", request, there);
  const mails = account.write((tx) =>
    letters.map(({ signer, write }) => {
      assertTurn(tx, signer);
      // What is still tried would else reach them beside the new one.
      if (!takeBackMails(tx, "signer_id", signer.id)) {
        throw refuse("CONFLICT", `An email to ${signer.name} is being sent just now.`);
      }
      return write(tx);
    }),
  );
  const refusals = await Promise.all(
    mails.map((mail) =>
      mail ? mailed(service, account, mail) : refuse("MAIL_NOT_SENT", "The email was not sent."),
    ),
  );
  const [refusal] = refusals;
  if (refusal && refusals.every(Boolean)) throw refusal;
}

interface Texting {
  id: string;
  signer_id: string;
  phone?: string;
}

export async function textLink(
  service: Service,
  account: Account,
  { id, signer_id, phone }: Texting,
): Promise<void> {
  if (!publicAddress(service)) throw refuse("CONFLICT", NOT_REACHED);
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
    note(tx, id, "texted", { signer_id, who: signer.name });
    reached(tx, id, signer_id);
  });
}
