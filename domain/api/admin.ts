/** What the console of those who run the service shows of it, and of each account. */

export interface AdminUserRow {
  id: string;
  email: string;
  display_name: string | null;
  first_name: string | null;
  last_name: string | null;
  is_admin: number;
  created_at: string;
  email_verified: boolean;
  last_login_at: string | null;
  phone_count: number;
  sms_suspended: 0 | 1;
  voice_suspended: 0 | 1;
}

/** Which users, in which order, and how many at the most. */
export interface UserQuery {
  /** In the address or a name. */
  text?: string;
  kind?: "all" | "unverified" | "admin";
  sort?: "newest" | "oldest" | "last_seen" | "email";
  limit?: number;
}

export interface AdminOverview {
  users: number;
  unverified: number;
  staff: number;
  signups_7d: number;
  /** Requests that the service could not answer, in the last 24 hours. */
  errors_24h: number;
  /** Messages that wait to go out, in all accounts. */
  sends_queued: number;
  /** Since yesterday. */
  sends_failed: number;
  /** Jobs that failed, and wait to be tried again. */
  jobs_failing: number;
  /** When the service last looked for jobs that are due; null before the first time since its start. */
  cron_last_tick: string | null;
}

/** "admin" for what staff did. */
export type ActivityKind = "signup" | "login" | "sends" | "mailbox" | "api" | "migration" | "admin";

export interface AdminActivityEvent {
  id: number;
  at: string;
  kind: ActivityKind;
  text: string;
  /** Of the account that it is about, while there is one. */
  email: string | null;
}

export interface ErrorBucket {
  day: string;
  method: string;
  /** As it was declared, so without anybody's ids or links. */
  route: string;
  status: number;
  count: number;
  distinct_users: number;
  message: string | null;
}

/** How far the tables of an account's file are. */
export interface TenantSchemaStatus {
  user_id: string;
  email: string;
  /** Null until the service has worked at the account for the first time. */
  schema_version: number | null;
  current_schema_version: number;
  schema_current: boolean;
  last_migration_error: string | null;
  last_migration_attempt_at: string | null;
}

export interface FleetStatus {
  users: number;
  statuses: TenantSchemaStatus[];
}

export interface SendFigures {
  queued: number;
  /** Since yesterday. */
  failed: number;
  last_sent_at: string | null;
}

/** What could not be read is null, and named in `errors`. */
export interface AccountHealth {
  attention: string[];
  user: {
    display_name: string | null;
    created_at: string;
    sms_suspended: boolean;
    voice_suspended: boolean;
  };
  mailboxes:
    | {
        email_address: string;
        has_smtp_password: boolean;
        last_sync_at: string | null;
        last_sync_error: string | null;
      }[]
    | null;
  resend: {
    connected: boolean;
    domain: string | null;
    domain_verified: boolean;
    tracking_enabled: boolean;
    last_error: string | null;
  } | null;
  campaigns: { sending: number; scheduled: number; last_started_at: string | null } | null;
  email: SendFigures | null;
  sms: SendFigures | null;
  numbers: { count: number } | null;
  contacts: { count: number } | null;
  invoices: { outstanding: number; overdue: number } | null;
  tenant: {
    /** The name of its file. */
    db_name: string;
    size_bytes: number;
    schema_version: number | null;
    target_version: number;
    last_migration_error: string | null;
  };
  errors: string[];
}

/** What became of a mail to a user. */
export interface AdminMailReply {
  ok: true;
  /** Where no server took it: what to do instead. */
  message?: string;
}

export interface DeletedAccountReply {
  ok: true;
  /** "left" while something of the account's files is still there; the next start of the service deletes it. */
  tenant_database: { outcome: "dropped" | "left" };
  /** What may still lie at others. */
  left: string | null;
}

export interface PurgeReply {
  /** Accounts that were looked through. */
  accounts: number;
  /** Deleted records that are older. */
  records: number;
  /** Accounts whose file can't be read now. */
  failed: number;
}
