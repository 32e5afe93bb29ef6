/** Collects what staff see about one account: its settings, its figures, and what needs attention. */
import { statSync } from "node:fs";
import { basename } from "node:path";
import type { AccountHealth, AdminUserRow } from "../../domain/api/admin.ts";
import { listInvoices } from "../billing/list.ts";
import { findDomain, resendAccount } from "../campaigns/resend/connection.ts";
import { daysAgo } from "../core/identity/admin-log.ts";
import type { Service } from "../core/service.ts";
import type { Account } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import { numbersOf } from "../phone/numbers.ts";
import { migrationCount } from "./figures.ts";
import { sendFigures } from "./sends.ts";

export function healthOf(service: Service, user: AdminUserRow, target: number): AccountHealth {
  const account = service.account(user.id);
  const errors: string[] = [];
  function read<T>(what: string, look: () => T): T | null {
    try {
      return look();
    } catch (error) {
      errors.push(`${what} (${(error as Error).message})`);
      return null;
    }
  }
  const since = daysAgo(service.now(), 1);
  const facts = {
    user: {
      display_name:
        user.display_name ?? ([user.first_name, user.last_name].filter(Boolean).join(" ") || null),
      created_at: user.created_at,
      sms_suspended: user.sms_suspended === 1,
      voice_suspended: user.voice_suspended === 1,
    },
    tenant: tenantOf(service.directory, account, target),
    // If the database can't be opened, one error is enough.
    ...(read("the account's file", () => migrationCount(account)) === null
      ? NOTHING_READ
      : {
          mailboxes: read("mailboxes", () => mailboxesOf(account)),
          resend: read("Resend", () => resendOf(account)),
          campaigns: read("campaigns", () => campaignsOf(account)),
          email: read("emails", () => sendFigures(account, "email", since)),
          sms: read("texts", () => sendFigures(account, "sms", since)),
          numbers: read("numbers", () => ({ count: numbersOf(account).length })),
          contacts: read("contacts", () => contactsOf(account)),
          invoices: read("invoices", () => invoicesOf(account)),
        }),
  };
  const attention = attentionFor(facts);
  if (errors.length > 0) attention.unshift("Not all of the account could be read.");
  return { attention, ...facts, errors };
}

type Facts = Omit<AccountHealth, "attention" | "errors">;

const NOTHING_READ = {
  mailboxes: null,
  resend: null,
  campaigns: null,
  email: null,
  sms: null,
  numbers: null,
  contacts: null,
  invoices: null,
};

function attentionFor({ user, mailboxes, resend, email, sms, tenant }: Facts): string[] {
  const suspended = [user.sms_suspended && "Texts", user.voice_suspended && "Calls"];
  const failed = [
    email && ([email.failed, "emails"] as const),
    sms && ([sms.failed, "texts"] as const),
  ];
  return [
    tenant.last_migration_error && `The account can't be worked at: ${tenant.last_migration_error}`,
    ...suspended.map((what) => what && `${what} are suspended.`),
    ...(mailboxes ?? []).flatMap(({ email_address, has_smtp_password, last_sync_error }) => [
      !has_smtp_password && `${email_address} needs its password again.`,
      last_sync_error && `${email_address} doesn't sync: ${last_sync_error}`,
    ]),
    resend?.last_error && `Resend: ${resend.last_error}`,
    ...failed.map(
      (failure) =>
        failure && failure[0] > 0 && `${failure[0]} ${failure[1]} failed since yesterday.`,
    ),
  ].filter((text) => typeof text === "string" && text !== "") as string[];
}

function tenantOf(directory: Db, { id, path }: Account, target: number): AccountHealth["tenant"] {
  const figures = directory.get<{ steps: number | null; trouble: string | null }>(
    "SELECT steps, trouble FROM account_figures WHERE user_id = ?",
    id,
  );
  return {
    db_name: basename(path),
    size_bytes: statSync(path, { throwIfNoEntry: false })?.size ?? 0,
    schema_version: figures?.steps ?? null,
    target_version: target,
    last_migration_error: figures?.trouble ?? null,
  };
}

const mailboxesOf = (db: Db) =>
  db
    .all<{
      email_address: string;
      last_sync_at: string | null;
      last_sync_error: string | null;
      sealed: number;
    }>(
      `SELECT email_address, last_sync_at, last_sync_error,
         EXISTS (SELECT 1 FROM email_secrets s WHERE s.account_id = a.id) AS sealed
       FROM email_accounts a WHERE deleted_at IS NULL ORDER BY created_at, id`,
    )
    .map(({ sealed, ...mailbox }) => ({ ...mailbox, has_smtp_password: sealed === 1 }));

function resendOf(db: Db): AccountHealth["resend"] {
  const resend = resendAccount(db);
  const domain = resend && findDomain(resend.domains, resend.from_email);
  return {
    connected: resend !== undefined,
    domain: domain?.name ?? null,
    domain_verified: domain?.verified ?? false,
    tracking_enabled: domain?.open_tracking ?? false,
    last_error: resend?.last_error ?? null,
  };
}

const campaignsOf = (db: Db) =>
  db.get<NonNullable<AccountHealth["campaigns"]>>(
    `SELECT coalesce(sum(status = 'sending'), 0) AS sending, coalesce(sum(status = 'scheduled'), 0) AS scheduled,
       max(send_started_at) AS last_started_at FROM campaigns WHERE deleted_at IS NULL`,
  ) ?? null;

const contactsOf = (db: Db) =>
  db.get<{ count: number }>("SELECT count(*) AS count FROM contacts WHERE deleted_at IS NULL") ??
  null;

function invoicesOf(account: Account): AccountHealth["invoices"] {
  const { status_totals, overdue_by_currency } = listInvoices(account, { limit: 0, offset: 0 });
  const overdueCount = Object.values(overdue_by_currency).reduce((sum, count) => sum + count, 0);
  return { outstanding: status_totals.outstanding ?? 0, overdue: overdueCount };
}
