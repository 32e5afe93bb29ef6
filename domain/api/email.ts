/** What the desktop and the account service tell each other about mailboxes, e-mails and their templates. */

/** Where and how a mailbox is reached. Secure means TLS from the start; otherwise the connection turns to it first. */
export interface MailServers {
  imap_host: string;
  imap_port: number;
  imap_secure: boolean;
  smtp_host: string;
  smtp_port: number;
  smtp_secure: boolean;
  username: string;
}

export interface MailboxBody extends MailServers {
  email_address: string;
  display_name: string | null;
  password: string;
}

export interface SignatureFields {
  signature_html: string | null;
  signature_text: string | null;
}

/** A mailbox as the service knows it. */
export interface MailboxRecord extends MailServers, SignatureFields {
  id: string;
  email_address: string;
  display_name: string | null;
  provider: "imap" | "microsoft_oauth";
  /** The service can sign in to it: it has the password, or the user signed in with Microsoft. */
  has_smtp_password: boolean;
  /** Strangers reach the service, so it learns who opens a mail. */
  can_track: boolean;
  last_sync_at: string | null;
  last_sync_error: string | null;
  /** Why it can't send at present: what is to go out waits. */
  send_error: string | null;
  /** How many folders of the server are more than can be read. */
  folders_left_out: number;
}

export interface MailboxesReply {
  accounts: MailboxRecord[];
}

export interface FetchReply {
  /** How many new messages came in. */
  inserted: number;
}

/** An address that may stand as the sender besides the mailbox's own. */
export interface SendAsRecord {
  id: string;
  account_id: string;
  email_address: string;
  display_name: string | null;
}

export interface SendAsReply {
  aliases: SendAsRecord[];
}

export interface LastUsedReply {
  account_id: string | null;
}

/** `configured`: signing in with Microsoft can be offered. */
export interface MicrosoftMailReply {
  configured: boolean;
}

export interface ConnectUrlReply {
  connect_url: string;
}

/**
 * Where a message lies. Drafts, queued and failed sends each make a conversation of their own; what could not be sent
 * says why at the end of its text.
 */
export type EmailFolder = "inbox" | "sent" | "archive" | "drafts" | "scheduled" | "outbox-failed";

/**
 * The `send_error` of a planned email whose time has passed unused. The program decides by its `problem_code`, but older
 * desktops look for this sentence to tell their user, so keep its words.
 */
export const EMAIL_TOO_LATE =
  "Not sent: Halvery wasn't running at its time, or couldn't send. Send it now if it is still wanted.";

export interface SentNowReply {
  /** Of the same bulk send, which were late too and go along. */
  others: number;
}

/** A conversation as the inbox lists it, told by its latest message. */
export interface EmailThread {
  thread_id: string;
  account_id: string;
  contact_id: string | null;
  folder: EmailFolder;
  direction: "inbound" | "outbound";
  from_address: string | null;
  from_name: string | null;
  /** Of what the user wrote: whom it goes to, or the first of them. */
  recipient: string | null;
  subject: string | null;
  received_at: string;
  /** When a message last came in or left, whatever its date: mail may be fetched long after it was sent. */
  last_arrival: string;
  scheduled_send_at: string | null;
  latest_message_id: string;
  message_count: number;
  unread_count: number;
  is_read: 0 | 1;
  has_attachments: 0 | 1;
}

export interface ThreadsReply {
  threads: EmailThread[];
  /** Where older ones begin; null when there are none. */
  next_before: string | null;
}

export interface EmailAddress {
  email: string;
  name?: string;
}

export interface MessageRecord {
  id: string;
  account_id: string;
  /** The Message-ID, by which a reply names it. */
  message_id: string | null;
  thread_id: string;
  direction: "inbound" | "outbound";
  folder: EmailFolder;
  from_address: string | null;
  from_name: string | null;
  to: EmailAddress[];
  cc: EmailAddress[];
  bcc: EmailAddress[];
  reply_to: EmailAddress[];
  in_reply_to: string | null;
  subject: string | null;
  body_text: string | null;
  contact_id: string | null;
  has_attachments: 0 | 1;
  is_read: 0 | 1;
  sent_at: string | null;
  received_at: string;
  scheduled_send_at: string | null;
  track_opens: 0 | 1;
  open_count: number;
  first_opened_at: string | null;
  last_opened_at: string | null;
  click_count: number;
  first_clicked_at: string | null;
  last_clicked_at: string | null;
}

/** Of an endless conversation the latest. */
export const MOST_MESSAGES = 500;

export interface MessagesReply {
  messages: MessageRecord[];
}

export interface MessageBody {
  body_text: string | null;
  body_html: string | null;
}

export interface SnippetsReply {
  /** By message id. */
  snippets: Record<string, string>;
}

export interface ThreadPatch {
  is_read?: boolean;
  folder?: "archive" | "inbox";
  /** The `last_arrival` that its user knows of: what has come in since stays as it is. */
  known_until?: string;
}

interface SentAttachment {
  filename: string;
  content_type: string;
  content_b64: string;
}

/** What somebody has written so far. Addresses are separated by commas. */
export interface DraftTexts {
  to: string;
  cc: string;
  bcc: string;
  subject: string;
  body_text: string;
}

/** An e-mail to be sent now, at a time, or kept as a draft. Addresses are separated by commas. */
export interface NewMessage {
  /** The same request, sent again after a lost reply, has the same. */
  request_id?: string;
  account_id?: string;
  to: string;
  cc?: string;
  bcc?: string;
  subject: string;
  body_text: string;
  body_html?: string;
  contact_id?: string;
  in_reply_to?: string;
  from_email?: string;
  from_name?: string | null;
  /** Who gets the replies instead of the sender. */
  reply_to?: string;
  track_opens?: boolean;
  scheduled_send_at?: string;
  attachments?: SentAttachment[];
  as_draft?: boolean;
  /** The stored one that is sent, and what it was when its user began: it goes with it. */
  draft?: { id: string; before: DraftTexts };
}

export interface SentReply {
  id: string;
  message_id: string | null;
  /** It waits for its time. */
  scheduled?: true;
}

/** One e-mail to each contact; the service fills in the placeholders. */
export interface BulkEmailBody {
  contact_ids: string[];
  subject: string;
  body_text: string;
  body_html?: string | null;
  account_id?: string | null;
  from_email?: string | null;
  reply_to?: string | null;
  scheduled_send_at?: string | null;
}

export interface BulkEmailResult {
  queued: number;
  skipped: { contact_id: string; name: string; reason: string }[];
  /** When the last one is expected to go out; null when none was queued. */
  finishes_at: string | null;
}

export interface EmailTemplate {
  id: string;
  name: string;
  subject: string;
  body: string;
  created_at: string;
  updated_at: string;
}

/** An address that campaigns and bulk e-mails never write to. */
export interface EmailSuppression {
  email: string;
  contact_name: string | null;
  /** "manual", "imported", "unsubscribed", "bounced". */
  source: string;
  since: string | null;
  /** False while a contact carries the tag "bounced": that has to go first. */
  removable: boolean;
}

export interface SuppressionsReply {
  suppressions: EmailSuppression[];
}

export interface SuppressionsAdded {
  /** What could not be read as an address. */
  invalid: string[];
  message: string;
}

export interface SuppressionRemoved {
  still_bounced: boolean;
  message: string;
}

/** Somebody in the user's mail who is no contact yet. */
export interface EmailPerson {
  email: string;
  name: string | null;
  /** How many messages the user wrote to them, and they to the user. */
  sent: number;
  received: number;
}

export interface EmailPeopleList {
  people: EmailPerson[];
  /** There may be more than are listed. */
  total: number;
  /** The time of the oldest mail that was looked at. */
  since: string | null;
  mailboxes: number;
}
