/** Mailboxes, conversations, sending, templates, and the do-not-email list. */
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
import { forward, group, request } from "../operation.ts";

export type { BulkEmailResult, EmailSuppression, EmailTemplate, EmailThread };

export interface EmailAccount extends MailServers, SignatureFields {
  id: string;
  email: string;
  display_name: string | null;
  last_sync_at: string | null;
  last_sync_error: string | null;
  /** Why it can't send at present. Its outgoing emails wait. */
  send_error: string | null;
  /** Folders that aren't read, because the server has too many. */
  folders_left_out: number;
  /** False if the user has to enter the password again. */
  has_server_password: boolean;
  /** Whether the service can notice that an email was opened. */
  can_track: boolean;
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

/** `*_addresses` are JSON text: a list of `{email, name}`. */
export interface EmailMessage
  extends Omit<MessageRecord, "to" | "cc" | "bcc" | "reply_to" | "message_id"> {
  /** An empty text if there is none. */
  message_id: string;
  to_addresses: string;
  cc_addresses: string | null;
  bcc_addresses: string | null;
  reply_to: string | null;
  /** Always null. `messageBody` returns the HTML. */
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
  /** The path on this computer, after the download. */
  local_path: string | null;
  cid: string | null;
  disposition: string | null;
  /** "downloaded", "too_large" or "failed". Null before the download. */
  download_status: string | null;
}

export interface SendAsAddress {
  id: string;
  email: string;
  display_name: string | null;
}

export interface EmailToSend {
  /** A repeated request has the same id. See `wasTaken`. */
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
  draft?: NewMessage["draft"];
  attachments?: { filename: string; content_type: string | null; data_base64: string }[];
}

export interface EmailSent {
  message_id: string | null;
  email_id: string;
  scheduled?: true;
}

/** An email that has gone out, or is being sent. */
export interface EmailAnswer {
  id: string;
  body_text: string | null;
  sent_at: string;
}

export interface EmailDraft {
  /** The stored draft to change. */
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
  /** Null clears it. */
  from_name?: string | null;
  /** The stored texts before the user's changes. */
  before?: DraftTexts;
}

export interface MailboxSyncResult {
  inserted: number;
  errors: { email: string; message: string }[];
  /** Mailboxes that were skipped. */
  needs_password: string[];
}

export interface ThreadQuery {
  search?: string;
  /** A mailbox. By default all. */
  account?: string;
  /** The `next_before` of the previous page. */
  before?: string;
  limit?: number;
}

export const email = {
  ...group("email", {
    isConfigured: request<() => boolean>(),
    snippets: forward<(ids: string[]) => SnippetsReply>("POST /email-messages/snippets {ids}"),
    accounts: forward<() => MailboxRecord[]>("GET /email-accounts", "accounts"),
    mailboxes: request<() => EmailAccount[]>(),
    microsoftStatus: forward<() => MicrosoftMailReply>("GET /integrations/microsoft-mail", {
      channel: "email:microsoft:status",
    }),
    /** Opens the sign-in in the browser. */
    microsoftConnect: request<() => { ok: true }>({ channel: "email:microsoft:connect" }),
    lastUsedAccount:
      request<(person: { contact_id?: string | null; email?: string | null }) => LastUsedReply>(),
    /** Signs in to both servers first. If that fails, rejects with "EMAIL_CONNECT_FAILED". */
    configure: request<(mailbox: NewMailbox) => EmailAccount>(),
    testConnection: request<(login: MailboxLogin) => ConnectionTest>({
      channel: "email:test_connection",
    }),
    /** Returns the other mailboxes. */
    disconnect: request<(accountId: string) => EmailAccount[]>(),
    setSignature: request<
      (signature: { account_id: string } & Change<Partial<SignatureFields>>) => EmailAccount
    >({ channel: "email:set_signature" }),
    send: request<(message: EmailToSend) => EmailSent>(),
    /** Whether the email with this `request_id` was sent, or will be. */
    wasTaken: forward<(requestId: string) => boolean>("GET /email-messages/taken/:id", "taken"),
    /**
     * Returns the emails that have gone out in the conversation of an email: after the time `since`, otherwise after
     * the email itself. `messageId` is its `message_id`.
     */
    answersTo: request<(messageId: string, since?: string) => EmailAnswer[]>(),
    bulk: request<(message: BulkEmailBody) => BulkEmailResult>(),
    /** Also deletes drafts, and emails that failed. */
    cancelScheduled: request<(messageId: string) => void>(),
    sendNow: forward<(messageId: string) => SentNowReply>("POST /email-messages/:id/send"),
    saveDraft: request<(draft: EmailDraft) => { ok: true; id: string }>(),
    sendAsList: request<(accountId: string) => SendAsAddress[]>({ channel: "email:send_as:list" }),
    /** An existing address gets the new name. Returns all addresses of the mailbox. */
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
    /** Without an id, fetches from all mailboxes. */
    syncNow: request<(accountId?: string | null) => MailboxSyncResult>({
      fill: (account) => [account ?? null],
    }),
    threads:
      forward<(query?: ThreadQuery) => { threads: EmailThread[]; next_before: string | null }>(
        "GET /email-threads",
      ),
    /** Oldest first. */
    threadMessages: request<(threadId: string) => EmailMessage[]>(),
    patchThread: request<(threadId: string, patch: ThreadPatch) => void>(),
    deleteThread: request<(threadId: string, knownUntil?: string) => void>(),
    unreadCount: request<() => number>(),
    messageBody: forward<(messageId: string) => MessageBody>("POST /email-messages/:id/body"),
    /** Without pictures in the text. */
    listAttachments: request<(messageId: string) => EmailAttachment[]>({
      channel: "email:list_attachments",
    }),
    downloadAttachment: request<(id: string) => EmailAttachment>({
      channel: "email:download_attachment",
    }),
    attachmentBytes: request<(id: string) => Uint8Array>({ channel: "email:attachment_bytes" }),
    /** Files that could run a program are only shown in their folder (`revealed`). */
    openAttachment: request<(id: string) => { ok: true; revealed?: true }>({
      channel: "email:open_attachment",
    }),
    /** Returns the path, or null if the user cancelled. */
    saveAttachmentAs: request<(id: string) => string | null>({
      channel: "email:save_attachment_as",
    }),
  }),
  sendAs: group("email:sendAs", {
    /** Returns the addresses of all mailboxes. */
    list: forward<() => SendAsRecord[]>("GET /email-send-as", "aliases"),
  }),
};

export type EmailTemplateFields = Pick<EmailTemplate, "name" | "subject" | "body">;

export const emailTemplates = group("email_templates", {
  /** Last changed first. */
  list: request<() => EmailTemplate[]>(),
  get: forward<(id: string) => EmailTemplate | null>("GET /templates/:id", "template"),
  create: request<(template: EmailTemplateFields) => EmailTemplate>(),
  update: request<(id: string, patch: Change<Partial<EmailTemplateFields>>) => EmailTemplate>(),
  delete: forward<(id: string) => void>("DELETE /templates/:id"),
});

export const emailSuppressions = group("emailSuppressions", {
  list: forward<() => { suppressions: EmailSuppression[] }>("GET /email-suppressions"),
  add: forward<
    (emails: string[], source?: "manual" | "imported" | "unsubscribed") => SuppressionsAdded
  >("POST /email-suppressions {emails, source}"),
  remove: forward<(email: string) => SuppressionRemoved>("DELETE /email-suppressions/:email"),
});
