/** Mailboxes, conversations, sending, templates, and who is never written to. */
import type {
  BulkEmailBody,
  BulkEmailResult,
  DraftTexts,
  EmailSuppression,
  EmailTemplate,
  EmailThread,
  LastUsedReply,
  MailboxRecord,
  MailServers,
  MessageBody,
  MessageRecord,
  MicrosoftMailReply,
  NewMessage,
  SendAsRecord,
  SentNowReply,
  SignatureFields,
  SnippetsReply,
  SuppressionRemoved,
  SuppressionsAdded,
  ThreadPatch,
} from "../../domain/api/email.ts";
import type { Change } from "../../domain/changes.ts";
import { group, passed, request } from "../operation.ts";

export type { BulkEmailResult, EmailSuppression, EmailTemplate, EmailThread };

/** A mailbox as screens see it. */
export interface EmailAccount extends MailServers, SignatureFields {
  id: string;
  email: string;
  display_name: string | null;
  last_sync_at: string | null;
  last_sync_error: string | null;
  /** Why it can't send at present: what is to go out waits. */
  send_error: string | null;
  /** How many folders of the server are more than can be read. */
  folders_left_out: number;
  /** False when the password has to be entered again before mail comes and goes. */
  has_server_password: boolean;
  /** Whether it can be told that a mail was opened. */
  can_track: boolean;
  /** Connected by signing in with Microsoft. */
  microsoft: boolean;
}

export interface MailboxLogin extends MailServers {
  password: string;
}

export interface NewMailbox extends MailboxLogin {
  email: string;
  display_name?: string | null;
}

export type ConnectionTest = { ok: true } | { ok: false; message: string };

/** The address lists are JSON text: a list of `{email, name}`. */
export interface EmailMessage
  extends Omit<MessageRecord, "to" | "cc" | "bcc" | "reply_to" | "message_id"> {
  /** The Message-ID, or an empty text. */
  message_id: string;
  to_addresses: string;
  cc_addresses: string | null;
  bcc_addresses: string | null;
  reply_to: string | null;
  /** Read it with `messageBody`. */
  body_html: string | null;
  imap_uid: null;
  imap_folder: null;
}

export interface EmailAttachment {
  id: string;
  email_id: string;
  filename: string;
  content_type: string | null;
  size_bytes: number | null;
  /** The file on this computer, once it is downloaded. */
  local_path: string | null;
  cid: string | null;
  disposition: string | null;
  /** "downloaded", "too_large" or "failed"; null before. */
  download_status: string | null;
}

export interface SendAsAddress {
  id: string;
  email: string;
  display_name: string | null;
}

export interface EmailToSend {
  /** The same for a second try of the same letter. `wasTaken` tells of it, whatever became of the answer. */
  request_id?: string;
  account_id?: string | null;
  /** Addresses separated by commas. */
  to: string;
  cc?: string[];
  bcc?: string[];
  subject: string;
  body: string;
  contact_id?: string | null;
  in_reply_to?: string | null;
  from_email?: string | null;
  from_name?: string | null;
  track_opens?: boolean;
  scheduled_send_at?: string | null;
  /** The stored draft that is sent. */
  draft?: NewMessage["draft"];
  attachments?: { filename: string; content_type: string | null; data_base64: string }[];
}

export interface EmailSent {
  message_id: string | null;
  email_id: string;
  scheduled?: true;
}

export interface EmailDraft {
  /** Of a stored draft, which is changed then. */
  id?: string | null;
  account_id?: string | null;
  to?: string;
  cc?: string;
  bcc?: string;
  subject?: string;
  body?: string;
  contact_id?: string | null;
  in_reply_to?: string | null;
  from_email?: string | null;
  /** Null clears it; left out, it stays. */
  from_name?: string | null;
  /** What the stored draft was when its user began. */
  before?: DraftTexts;
}

export interface MailboxSyncResult {
  inserted: number;
  errors: { email: string; message: string }[];
  /** The addresses of those that were skipped. */
  needs_password: string[];
}

export interface ThreadQuery {
  search?: string;
  /** A mailbox; all when left out. */
  account?: string;
  /** The `next_before` of the page before. */
  before?: string;
  limit?: number;
}

export const email = {
  ...group("email", {
    isConfigured: request<() => boolean>(),
    snippets: passed<(ids: string[]) => SnippetsReply>("POST /email-messages/snippets {ids}"),
    accounts: passed<() => MailboxRecord[]>("GET /email-accounts", "accounts"),
    mailboxes: request<() => EmailAccount[]>(),
    microsoftStatus: passed<() => MicrosoftMailReply>("GET /integrations/microsoft-mail", {
      channel: "email:microsoft:status",
    }),
    /** Opens Microsoft's sign-in in the browser. */
    microsoftConnect: request<() => { ok: true }>({ channel: "email:microsoft:connect" }),
    /** The mailbox that last wrote to somebody. */
    lastUsedAccount:
      request<(person: { contact_id?: string | null; email?: string | null }) => LastUsedReply>(),
    /** Signs in to both servers first. Fails with the code "EMAIL_CONNECT_FAILED", and stores nothing then. */
    configure: request<(mailbox: NewMailbox) => EmailAccount>(),
    testConnection: request<(login: MailboxLogin) => ConnectionTest>({
      channel: "email:test_connection",
    }),
    /** Answers those that are left. */
    disconnect: request<(accountId: string) => EmailAccount[]>(),
    setSignature: request<
      (signature: { account_id: string } & Change<Partial<SignatureFields>>) => EmailAccount
    >({ channel: "email:set_signature" }),
    send: request<(message: EmailToSend) => EmailSent>(),
    /** Whether a letter that was asked for has gone, or goes by itself. */
    wasTaken: passed<(requestId: string) => boolean>("GET /email-messages/taken/:id", "taken"),
    bulk: request<(message: BulkEmailBody) => BulkEmailResult>(),
    /** Also deletes drafts and failed sends. */
    cancelScheduled: request<(messageId: string) => void>(),
    /** Tries at once what waits or has failed. */
    sendNow: passed<(messageId: string) => SentNowReply>("POST /email-messages/:id/send"),
    saveDraft: request<(draft: EmailDraft) => { ok: true; id: string }>(),
    sendAsList: request<(accountId: string) => SendAsAddress[]>({ channel: "email:send_as:list" }),
    /** A known address gets the new name. Answers the mailbox's whole list, as `sendAsRemove` does. */
    sendAsAdd: request<
      (alias: {
        account_id: string;
        email: string;
        display_name?: string | null;
      }) => SendAsAddress[]
    >({ channel: "email:send_as:add" }),
    sendAsRemove: request<(alias: { account_id: string; id: string }) => SendAsAddress[]>({
      channel: "email:send_as:remove",
    }),
    /** Looks for new mail, in one mailbox or in all. */
    syncNow: request<(accountId?: string | null) => MailboxSyncResult>({
      fill: (account) => [account ?? null],
    }),
    threads:
      passed<(query?: ThreadQuery) => { threads: EmailThread[]; next_before: string | null }>(
        "GET /email-threads",
      ),
    /** Oldest first. Reading them marks the conversation as read. */
    threadMessages: request<(threadId: string) => EmailMessage[]>(),
    patchThread: request<(threadId: string, patch: ThreadPatch) => void>(),
    deleteThread: request<(threadId: string, knownUntil?: string) => void>(),
    unreadCount: request<() => number>(),
    messageBody: passed<(messageId: string) => MessageBody>("POST /email-messages/:id/body"),
    /** Without the pictures that stand in the text. */
    listAttachments: request<(messageId: string) => EmailAttachment[]>({
      channel: "email:list_attachments",
    }),
    downloadAttachment: request<(id: string) => EmailAttachment>({
      channel: "email:download_attachment",
    }),
    /** For sending it along with another message. */
    attachmentBytes: request<(id: string) => Uint8Array>({ channel: "email:attachment_bytes" }),
    /** What could run a program is only shown in its folder: `revealed`. */
    openAttachment: request<(id: string) => { ok: true; revealed?: true }>({
      channel: "email:open_attachment",
    }),
    /** Answers the path, or null when the user cancelled. */
    saveAttachmentAs: request<(id: string) => string | null>({
      channel: "email:save_attachment_as",
    }),
  }),
  sendAs: group("email:sendAs", {
    /** Of all mailboxes. */
    list: passed<() => SendAsRecord[]>("GET /email-send-as", "aliases"),
  }),
};

export type EmailTemplateFields = Pick<EmailTemplate, "name" | "subject" | "body">;

export const emailTemplates = group("email_templates", {
  /** The one changed last comes first. */
  list: request<() => EmailTemplate[]>(),
  get: passed<(id: string) => EmailTemplate | null>("GET /templates/:id", "template"),
  create: request<(template: EmailTemplateFields) => EmailTemplate>(),
  update: request<(id: string, patch: Change<Partial<EmailTemplateFields>>) => EmailTemplate>(),
  delete: passed<(id: string) => void>("DELETE /templates/:id"),
});

export const emailSuppressions = group("emailSuppressions", {
  list: passed<() => { suppressions: EmailSuppression[] }>("GET /email-suppressions"),
  add: passed<(emails: string[], source?: "manual" | "imported") => SuppressionsAdded>(
    "POST /email-suppressions {emails, source}",
  ),
  remove: passed<(email: string) => SuppressionRemoved>("DELETE /email-suppressions/:email"),
});
