import type {
  EmailAccount,
  MailboxSyncResult,
  NewMailbox,
} from "../../../bridge/contract/email.ts";
import type {
  FetchReply,
  MailboxBody,
  MailboxesReply,
  MailboxRecord,
} from "../../../domain/api/email.ts";
import { cloudDb } from "../../account/cloud-db.ts";
import { WorkerApiError, workerApi } from "../../account/worker-api.ts";
import { getDb } from "../../store/db.ts";
import { testEmailConnection } from "./connection-test.ts";

export const accountPath = (id: string) => `/email-accounts/${encodeURIComponent(id)}`;

export async function listMailboxes(): Promise<EmailAccount[]> {
  deleteLocalCredentials();
  return (await workerApi<MailboxesReply>("/email-accounts")).accounts.map(toEmailAccount);
}

/** Older versions stored passwords on this computer. */
function deleteLocalCredentials(): void {
  try {
    getDb().exec("DELETE FROM settings WHERE key LIKE 'email\\_credentials:%' ESCAPE '\\'");
  } catch {}
}

function toEmailAccount(record: MailboxRecord): EmailAccount {
  const { email_address, has_smtp_password, provider, ...account } = record;
  return {
    ...account,
    email: email_address,
    has_server_password: has_smtp_password === true,
    microsoft: provider === "microsoft_oauth",
  };
}

export async function mailboxAfterSave(id: string): Promise<EmailAccount> {
  const saved = (await listMailboxes()).find((account) => account.id === id);
  if (!saved) throw new Error("Account row missing after save.");
  return saved;
}

/** The service restores a mailbox that was connected before. */
export async function configureEmailAccount(mailbox: NewMailbox): Promise<EmailAccount> {
  const test = await testEmailConnection(mailbox);
  if (!test.ok) {
    const text = test.message || "Could not connect to email server.";
    throw new WorkerApiError(0, "EMAIL_CONNECT_FAILED", text);
  }
  const { email, display_name = null, imap_secure, smtp_secure, ...login } = mailbox;
  const body: MailboxBody = {
    ...login,
    email_address: email,
    display_name,
    imap_secure: Boolean(imap_secure),
    smtp_secure: Boolean(smtp_secure),
  };
  const { id } = await workerApi<{ id: string }>("/email-accounts", { method: "POST", body });
  return mailboxAfterSave(id);
}

export async function fetchInboundForAccounts(id: string | null): Promise<MailboxSyncResult> {
  const result: MailboxSyncResult = { inserted: 0, errors: [], needs_password: [] };
  const accounts = await listMailboxes();
  for (const account of accounts.filter((mailbox) => id === null || mailbox.id === id)) {
    if (!account.has_server_password) {
      result.needs_password.push(account.email);
      continue;
    }
    try {
      const path = `${accountPath(account.id)}/fetch-inbound`;
      result.inserted += (await workerApi<FetchReply>(path, { method: "POST" })).inserted ?? 0;
    } catch (error) {
      result.errors.push({ email: account.email, message: (error as Error).message });
    }
  }
  return result;
}

export async function isEmailConfigured(): Promise<boolean> {
  const userId = await cloudDb.getUserId().catch(() => null);
  return userId !== null && (await cloudDb.count("email_accounts")).email_accounts > 0;
}
