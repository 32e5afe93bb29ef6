/** Further sender addresses of a mailbox. */
import type { SendAsAddress } from "../../../bridge/contract/email.ts";
import { isEmailAddress } from "../../../domain/email-text.ts";
import { cloudDb } from "../../account/cloud-db.ts";
import { WorkerApiError } from "../../account/worker-api.ts";

interface Mailbox {
  id: string;
  email_address: string;
}

interface NewAlias {
  account_id: string;
  email: string;
  display_name?: string | null;
}

async function mailboxById(id: string): Promise<Mailbox | undefined> {
  const columns = "id, email_address";
  const [found] = await cloudDb.select<Mailbox>("email_accounts", { columns, where: { id } });
  return found;
}

export async function listSendAsAliases(accountId: string): Promise<SendAsAddress[]> {
  if (!(await mailboxById(accountId))) return [];
  const aliases = await cloudDb.select<SendAsAddress>("email_send_as", {
    columns: "id, email_address AS email, nullif(display_name, '') AS display_name",
    where: { account_id: accountId },
    orderBy: "lower(email_address)",
  });
  return aliases;
}

export async function addSendAsAlias(alias: NewAlias): Promise<SendAsAddress[]> {
  const { account_id } = alias;
  if (!account_id) throw new Error("Which mailbox?");
  const mailbox = await mailboxById(account_id);
  if (!mailbox) {
    throw refusal("EMAIL_NOT_CONFIGURED", "No email account configured. Connect one first.");
  }
  const email = alias.email.trim();
  const display_name = alias.display_name?.trim() || null;
  if (!isEmailAddress(email)) throw refusal("INVALID_EMAIL", "Enter a valid email address.");
  const isSame = (other: string) => other.toLowerCase() === email.toLowerCase();
  if (isSame(mailbox.email_address)) {
    throw refusal("SEND_AS_DUPLICATE", "That is already your primary address.");
  }
  const existing = (await listSendAsAliases(account_id)).find((address) => isSame(address.email));
  if (existing) await cloudDb.update("email_send_as", existing.id, { display_name });
  else await cloudDb.insert("email_send_as", { account_id, email_address: email, display_name });
  return listSendAsAliases(account_id);
}

export async function removeSendAsAlias(alias: { account_id: string; id: string }) {
  const aliases = await listSendAsAliases(alias.account_id);
  if (aliases.some(({ id }) => id === alias.id)) {
    await cloudDb.softDelete("email_send_as", alias.id);
  }
  return listSendAsAliases(alias.account_id);
}

const refusal = (code: string, text: string) => new WorkerApiError(0, code, text);
