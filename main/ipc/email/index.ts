import { email, type MailboxLogin } from "../../../bridge/contract/email.ts";
import type { LastUsedReply } from "../../../domain/api/email.ts";
import type { Shell } from "../../../shell/shell.ts";
import { cloudDb } from "../../account/cloud-db.ts";
import { openConnectPage } from "../../account/connect-page.ts";
import { workerApi } from "../../account/worker-api.ts";
import { type Endpoint, serve } from "../endpoint.ts";
import {
  ensureAttachmentDownloaded,
  listAttachments,
  openAttachment,
  readAttachment,
  saveAttachmentAs,
} from "./attachments.ts";
import { testEmailConnection } from "./connection-test.ts";
import {
  accountPath,
  configureEmailAccount,
  fetchInboundForAccounts,
  isEmailConfigured,
  listMailboxes,
  mailboxAfterSave,
} from "./mailboxes.ts";
import {
  answersTo,
  messagePath,
  patchThread,
  saveDraft,
  sendBulk,
  sendEmail,
  threadMessages,
  threadPath,
} from "./messages.ts";
import { registerEmailPeopleHandlers } from "./people.ts";
import { addSendAsAlias, listSendAsAliases, removeSendAsAlias } from "./send-as.ts";
import { registerEmailTemplatesHandlers } from "./templates.ts";

type EmailShell = Pick<Shell, "openExternal" | "showInFolder" | "saveAs">;

export function registerEmailHandlers(endpoint: Endpoint, shell: EmailShell): void {
  serve(endpoint, email, {
    isConfigured: isEmailConfigured,
    mailboxes: listMailboxes,
    microsoftConnect: () => openConnectPage(shell, "/integrations/microsoft-mail"),
    lastUsedAccount,
    configure: configureEmailAccount,
    testConnection: (login: MailboxLogin) => testEmailConnection(login),
    async disconnect(id) {
      if (!id) throw new Error("Which mailbox?");
      await workerApi(accountPath(id), { method: "DELETE" });
      return listMailboxes();
    },
    async setSignature({ account_id, signature_html = null, signature_text = null, before }) {
      if (!account_id) throw new Error("Which mailbox?");
      const body = { signature_html, signature_text, before };
      await workerApi(accountPath(account_id), { method: "PATCH", body });
      return mailboxAfterSave(account_id);
    },
    syncNow: (id) => fetchInboundForAccounts(id ?? null),
    unreadCount,

    threadMessages,
    patchThread,
    async deleteThread(id, known_until) {
      await workerApi(threadPath(id), { method: "DELETE", query: { known_until } });
    },

    answersTo,
    send: sendEmail,
    bulk: sendBulk,
    saveDraft,
    async cancelScheduled(id) {
      if (!id) throw new Error("Message id is required.");
      await workerApi(messagePath(id), { method: "DELETE" });
    },

    sendAsList: listSendAsAliases,
    sendAsAdd: addSendAsAlias,
    sendAsRemove: removeSendAsAlias,

    listAttachments,
    downloadAttachment: ensureAttachmentDownloaded,
    attachmentBytes: readAttachment,
    openAttachment: (id) => openAttachment(shell, id),
    saveAttachmentAs: (id) => saveAttachmentAs(shell, id),
  });
  registerEmailTemplatesHandlers(endpoint);
  registerEmailPeopleHandlers(endpoint);
}

function lastUsedAccount(person: { contact_id?: string | null; email?: string | null }) {
  const { contact_id, email: address } = person;
  if (!contact_id && !address) return { account_id: null };
  const query = { contact_id: contact_id ?? undefined, email: address ?? undefined };
  return workerApi<LastUsedReply>("/email-accounts/last-used", { query });
}

/** Never throws, because the sidebar shows the number. Without a mailbox, the inbox is empty. */
async function unreadCount(): Promise<number> {
  const options = {
    columns: "count(*) AS n",
    whereRaw: {
      sql: `direction = 'inbound' AND folder = 'inbox' AND is_read = 0
        AND EXISTS (SELECT 1 FROM email_accounts WHERE deleted_at IS NULL)`,
    },
  };
  const rows = await cloudDb.select<{ n: number }>("email_messages", options).catch(() => []);
  return rows[0]?.n ?? 0;
}
