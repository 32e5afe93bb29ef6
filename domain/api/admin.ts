/** The staff console. */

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

export interface UserQuery {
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
  /** Requests that failed with an error of the service, in the last 24 hours. */
  errors_24h: number;
  /** Messages that wait to be sent, in all accounts. */
  sends_queued: number;
  /** Since yesterday. */
  sends_failed: number;
  /** Jobs that failed and will be tried again. */
  jobs_failing: number;
  /** When the service last looked for due jobs. Null until the first time after its start. */
  cron_last_tick: string | null;
}

/** "admin" marks what staff did. */
export type ActivityKind = "signup" | "login" | "sends" | "mailbox" | "api" | "migration" | "admin";

export interface AdminActivityEvent {
  id: number;
  at: string;
  kind: ActivityKind;
  text: string;
  /** Address of the account that the event is about. Null once the account is deleted. */
  email: string | null;
}

export interface ErrorBucket {
  day: string;
  method: string;
  /** The declared pattern of the route, so it contains no ids or links of users. */
  route: string;
  status: number;
  count: number;
  distinct_users: number;
  message: string | null;
}

/** Shows whether the database of an account has the newest tables. */
export interface TenantSchemaStatus {
  user_id: string;
  email: string;
  /** Null until the service has opened the account for the first time. */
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

/** Values that could not be read are null. `errors` names them. */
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
    db_name: string;
    size_bytes: number;
    schema_version: number | null;
    target_version: number;
    last_migration_error: string | null;
  };
  errors: string[];
}

export interface AdminMailReply {
  ok: true;
  /** Says what to do instead, when no mail server accepted the email. */
  message?: string;
}

export interface DeletedAccountReply {
  ok: true;
  /** "left" means that some files of the account still exist. The next start of the service deletes them. */
  tenant_database: { outcome: "dropped" | "left" };
  /** What may remain at other providers, such as webhooks. */
  left: string | null;
}

export interface PurgeReply {
  accounts: number;
  records: number;
  /** The number of accounts whose database can't be read at present. */
  failed: number;
}
