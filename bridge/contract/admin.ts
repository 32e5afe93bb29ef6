/** The staff console. Whether somebody is staff is for the service to say, at each request. */
import type {
  AccountHealth,
  AdminActivityEvent,
  AdminMailReply,
  AdminOverview,
  AdminUserRow,
  DeletedAccountReply,
  ErrorBucket,
  FleetStatus,
  PurgeReply,
  UserQuery,
} from "../../domain/api/admin.ts";
import { group, passed } from "../operation.ts";

export const admin = group("admin", {
  /** All of them, the newest first, unless the query says otherwise. */
  listUsers: passed<(query?: UserQuery) => AdminUserRow[]>("GET /admin/users", "users"),
  health: passed<(userId: string) => AccountHealth>("GET /admin/users/:id/health"),
  overview: passed<() => AdminOverview>("GET /admin/overview"),
  /** The newest first. */
  activity: passed<(limit?: number, userId?: string) => { events: AdminActivityEvent[] }>(
    "GET /admin/activity?limit&user_id",
    { fill: (limit = 100, userId) => [limit, userId || undefined] },
  ),
  resendVerify: passed<(userId: string) => AdminMailReply>("POST /admin/users/:id/resend-verify"),
  emailUser: passed<(userId: string, subject: string, text: string) => AdminMailReply>(
    "POST /admin/users/:id/email {subject, text}",
  ),
  /** Makes the records of an account look so many days older, for trying out what comes with time. */
  ageUserData: passed<(email: string, days: number) => { ok: true; records: number }>(
    "POST /admin/age-user-data {email, days}",
  ),
  /** Brings the example records of an account back to how they are made today. */
  demoFixup: passed<(email: string) => { ok: true; removed: number; seeded: number }>(
    "POST /admin/demo-fixup {email}",
  ),
  grantCredits: passed<(userId: string, amountCents: number, notes?: string) => unknown>(
    "POST /admin/users/:id/grant-credits {amount_cents, notes}",
  ),
  /** Both as they are to be from then on. */
  suspendComms: passed<(userId: string, sms: boolean, voice: boolean) => unknown>(
    "PATCH /admin/users/:id/comms {sms_suspended, voice_suspended}",
  ),
  deleteAccount: passed<(userId: string, confirmEmail: string) => DeletedAccountReply>(
    "DELETE /admin/users/:id?confirm_email",
  ),
  /** Tries again, at once, to bring the files of accounts up to date that are behind. */
  runMigrations: passed<() => { updated: number; behind: number }>("POST /admin/migrate"),
  purgePreview: passed<(days?: number) => PurgeReply>("GET /admin/purge?days", {
    fill: (days = 30) => [days],
  }),
  purgeApply: passed<(days?: number) => PurgeReply>("POST /admin/purge?days", {
    fill: (days = 30) => [days],
  }),
  errors: passed<(days?: number) => { buckets: ErrorBucket[] }>("GET /admin/errors?days", {
    fill: (days = 7) => [days],
  }),
  fleetStatus: passed<() => FleetStatus>("GET /admin/tenant-status"),
});
