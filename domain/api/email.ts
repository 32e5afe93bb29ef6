/**
 * The servers of a mailbox. "Secure" means TLS from the start. Otherwise the connection begins without TLS and then
 * switches to it.
 */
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

export interface MailboxRecord extends MailServers, SignatureFields {
  id: string;
  email_address: string;
  display_name: string | null;
  provider: "imap" | "microsoft_oauth";
  /** Whether the service can sign in to the mailbox, by its password or by the user's Microsoft sign-in. */
  has_smtp_password: boolean;
  /** Whether the recipients' mail programs can reach the service, so that it learns who opens an email. */
  can_track: boolean;
  last_sync_at: string | null;
  last_sync_error: string | null;
  /** Why the mailbox can't send at present. Emails wait until it can. */
  send_error: string | null;
  /** How many folders of the server aren't read, because there are too many. */
  folders_left_out: number;
}

export interface MailboxesReply {
  accounts: MailboxRecord[];
}

export interface FetchReply {
  inserted: number;
}

/** Another address that the mailbox may use as the sender. */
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

/** `configured` tells whether the service can offer the sign-in with Microsoft. */
export interface MicrosoftMailReply {
  configured: boolean;
}

export interface ConnectUrlReply {
  connect_url: string;
}

/**
 * The folder of a message. Each draft, and each email that waits or has failed, is a conversation of its own. A failed
 * email says why at the end of its text.
 */
export type EmailFolder = "inbox" | "sent" | "archive" | "drafts" | "scheduled" | "outbox-failed";

/**
 * The `send_error` of a planned email whose time has passed while nothing could be sent. The program checks its
 * `problem_code`, but older desktops search for this sentence to inform the user, so don't change its words.
 */
export const EMAIL_TOO_LATE =
  "Not sent: Halvery wasn't running at its time, or couldn't send. Send it now if it is still wanted.";

export interface SentNowReply {
  /** How many other late emails of the same bulk send are sent with it. */
  others: number;
}

/** A conversation as the inbox lists it. Most values come from its newest message. */
export interface EmailThread {
  thread_id: string;
  account_id: string;
  contact_id: string | null;
  folder: EmailFolder;
  direction: "inbound" | "outbound";
  from_address: string | null;
  from_name: string | null;
  /** The first recipient of an email that the user wrote. */
  recipient: string | null;
  subject: string | null;
  received_at: string;
  /**
   * When a message was last fetched or sent. It can be much later than its date, because old emails may be fetched
   * late.
   */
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
  /** Pass it to get older conversations. Null when there are none. */
  next_before: string | null;
}

export interface EmailAddress {
  email: string;
  name?: string;
}

export interface MessageRecord {
  id: string;
  account_id: string;
  /** The Message-ID, which replies refer to. */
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

/** A conversation shows its newest emails, up to this number. */
export const MAX_MESSAGES = 500;

export interface MessagesReply {
  messages: MessageRecord[];
}

export interface MessageBody {
  body_text: string | null;
  body_html: string | null;
}

export interface SnippetsReply {
  /** The beginnings of the texts, by message id. */
  snippets: Record<string, string>;
}

export interface ThreadPatch {
  is_read?: boolean;
  folder?: "archive" | "inbox";
  /** The `last_arrival` that the user has seen. Messages that arrived later stay unchanged. */
  known_until?: string;
  /** The id of the last message that the user has seen. Those below it stay unchanged. */
  seen?: string;
}

interface SentAttachment {
  filename: string;
  content_type: string;
  content_b64: string;
}

/** The texts of a draft. Addresses are separated by commas. */
export interface DraftTexts {
  to: string;
  cc: string;
  bcc: string;
  subject: string;
  body_text: string;
}

/** An email that is sent now, planned for later, or stored as a draft. Addresses are separated by commas. */
export interface NewMessage {
  /** Stays the same when a request is repeated after a lost reply, so that the email is sent once. */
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
  /** The default is the sender. */
  reply_to?: string;
  track_opens?: boolean;
  scheduled_send_at?: string;
  attachments?: SentAttachment[];
  as_draft?: boolean;
  /** The stored draft that becomes this email. `before` is its text when the user opened it. */
  draft?: { id: string; before: DraftTexts };
}

export interface SentReply {
  id: string;
  message_id: string | null;
  /** The email is sent at its planned time. */
  scheduled?: true;
}

/** Sends one email to each contact. The service fills in the placeholders. */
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
  /** When the last email will probably be sent. Null if none was queued. */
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

/** An address to which campaigns and bulk emails are never sent. */
export interface EmailSuppression {
  email: string;
  contact_name: string | null;
  /** "manual", "imported", "unsubscribed" or "bounced". */
  source: string;
  since: string | null;
  /** False while a contact has the tag "bounced". The user has to remove that tag first. */
  removable: boolean;
}

export interface SuppressionsReply {
  suppressions: EmailSuppression[];
}

export interface SuppressionsAdded {
  /** Entries that aren't valid email addresses. */
  invalid: string[];
  message: string;
  /**
   * The contact whose address was added alone, although it had bounced already. Only the user knows whether this person
   * wants no more newsletters. If so, the address is added again as "unsubscribed".
   */
  bounced_contact?: string;
}

export interface SuppressionRemoved {
  still_bounced: boolean;
  message: string;
}

/** A person in the user's emails who isn't a contact yet. */
export interface EmailPerson {
  email: string;
  name: string | null;
  /** Emails from the user to this person. `received` counts those in the other direction. */
  sent: number;
  received: number;
}

export interface EmailPeopleList {
  people: EmailPerson[];
  /** Whether there may be more people than the list contains. */
  total: number;
  /** The date of the oldest email that was read. */
  since: string | null;
  mailboxes: number;
}
