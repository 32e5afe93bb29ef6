/** Sends the user a copy of a campaign to look at, filled in with the user's own name. */
import { isEmailAddress } from "../../../domain/email-text.ts";
import { fillTemplateVariables, type TemplateContact } from "../../../domain/placeholders.ts";
import { refuse, refuseField } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import type { Account } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { handToResend } from "../../email/resend.ts";
import { admit } from "../../sending/gate.ts";
import { writeText } from "../../texts/composing.ts";
import { sendNow } from "../../texts/sending.ts";
import { textById } from "../../texts/texts.ts";
import { campaignById } from "../campaigns.ts";
import { openResend } from "../resend/connection.ts";
import { unsubscribeLink } from "../unsubscribing/links.ts";
import { withPictures } from "./batches.ts";
import { buildEmail, prepareTemplate, senderValues } from "./build-email.ts";
import { assertCanText } from "./ready.ts";
import { everyMessage } from "./steps.ts";

export async function sendTest(
  service: Service,
  account: Account,
  id: string,
  to: string,
): Promise<void> {
  const [first] = everyMessage(campaignById(account, id));
  if (!first) throw refuse("CONFLICT", "Write the first step of the series first.");
  const { step, content } = first;
  if (step.channel === "sms") return sendTestText(service, account, to, content.body ?? "");
  if (!isEmailAddress(to)) throw refuseField("to", "is not an email address");
  account.write((tx) => admit(tx, { channel: "email", to }));
  // This link unsubscribes nobody, because it contains the id of no recipient.
  const unsubscribe = unsubscribeLink(service, account, account.id, { id: account.id }) ?? {
    link: "",
    headers: {},
  };
  const { mail } = buildEmail(account, prepareTemplate(service, account, content), {
    email: to,
    contact: userAsContact(account),
    unsubscribe,
  });
  const subject = `[Test] ${mail.subject}`.trim();
  const [email] = await withPictures(account, [{ ...mail, subject }]);
  if (email) await handToResend(openResend(service, account), email, crypto.randomUUID());
}

async function sendTestText(service: Service, account: Account, to: string, typed: string) {
  assertCanText(account);
  const body = fillTemplateVariables(typed, userAsContact(account), senderValues(account));
  const id = account.write((tx) => writeText(tx, { to, body }));
  await sendNow(service, account, id);
  const { status, error_message, problem_code } = textById(account, id);
  if (status !== "failed") return;
  throw refuse(problem_code ?? "TWILIO_REFUSED", error_message ?? "This text was not sent.");
}

const userAsContact = (db: Db): TemplateContact => {
  const user = db.get<{ first_name: string | null; display_name: string | null }>(
    "SELECT first_name, display_name FROM users",
  );
  return { first_name: user?.first_name || user?.display_name?.split(" ")[0] || "Alex" };
};
