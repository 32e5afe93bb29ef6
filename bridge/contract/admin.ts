/** The staff console. The service checks at each request whether the user is staff. */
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
import { forward, group } from "../operation.ts";

export const admin = group("admin", {
  /** Newest first, unless the query says otherwise. */
  listUsers: forward<(query?: UserQuery) => AdminUserRow[]>("GET /admin/users", "users"),
  health: forward<(userId: string) => AccountHealth>("GET /admin/users/:id/health"),
  overview: forward<() => AdminOverview>("GET /admin/overview"),
  /** Newest first. */
  activity: forward<(limit?: number, userId?: string) => { events: AdminActivityEvent[] }>(
    "GET /admin/activity?limit&user_id",
    { fill: (limit = 100, userId) => [limit, userId || undefined] },
  ),
  resendVerify: forward<(userId: string) => AdminMailReply>("POST /admin/users/:id/resend-verify"),
  emailUser: forward<(userId: string, subject: string, text: string) => AdminMailReply>(
    "POST /admin/users/:id/email {subject, text}",
  ),
  /** Makes the records of an account older, to try out what happens over time. */
  ageUserData: forward<(email: string, days: number) => { ok: true; records: number }>(
    "POST /admin/age-user-data {email, days}",
  ),
  demoFixup: forward<(email: string) => { ok: true; removed: number; seeded: number }>(
    "POST /admin/demo-fixup {email}",
  ),
  grantCredits: forward<(userId: string, amountCents: number, notes?: string) => unknown>(
    "POST /admin/users/:id/grant-credits {amount_cents, notes}",
  ),
  /** `true` forbids the account to send texts, or to make calls. */
  suspendComms: forward<(userId: string, sms: boolean, voice: boolean) => unknown>(
    "PATCH /admin/users/:id/comms {sms_suspended, voice_suspended}",
  ),
  deleteAccount: forward<(userId: string, confirmEmail: string) => DeletedAccountReply>(
    "DELETE /admin/users/:id?confirm_email",
  ),
  /** Migrates accounts whose files are behind. */
  runMigrations: forward<() => { updated: number; behind: number }>("POST /admin/migrate"),
  purgePreview: forward<(days?: number) => PurgeReply>("GET /admin/purge?days", {
    fill: (days = 30) => [days],
  }),
  purgeApply: forward<(days?: number) => PurgeReply>("POST /admin/purge?days", {
    fill: (days = 30) => [days],
  }),
  errors: forward<(days?: number) => { buckets: ErrorBucket[] }>("GET /admin/errors?days", {
    fill: (days = 7) => [days],
  }),
  fleetStatus: forward<() => FleetStatus>("GET /admin/tenant-status"),
});
