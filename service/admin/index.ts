/** The staff console. */
import type { Context } from "hono";
import { z } from "zod";
import type { App, Area } from "../core/area.ts";
import { count, readBody, readQuery, text } from "../core/http/read.ts";
import { DAYS_KEPT, daysAgo, readAdminLog } from "../core/identity/admin-log.ts";
import { type Identity, identityByEmail, identityById } from "../core/identity/directory.ts";
import { emailAddress } from "../core/identity/sign-in.ts";
import { refuse } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import {
  emailUser,
  logAction,
  removeUser,
  resendConfirmation,
  suspendSending,
} from "./accounts.ts";
import { failuresByDay } from "./failures.ts";
import { migrationCount } from "./figures.ts";
import { healthOf } from "./health.ts";
import { ageRecords, purgeAll, renewExamples, updateOutdatedAccounts } from "./maintenance.ts";
import { overview, tenantStatuses } from "./overview.ts";
import { findUser, listUsers } from "./users.ts";

export const admin: Area = {
  routes(app, service) {
    const { directory } = service;
    app.use("/admin/*", async (c, next) => {
      if (identityById(directory, c.var.session.userId).is_admin !== 1) {
        throw refuse("FORBIDDEN", "Admin access required");
      }
      await next();
    });
    readingRoutes(app, service);
    accountRoutes(app, service);
    maintenanceRoutes(app, service);
  },
};

function readingRoutes(app: App, service: Service): void {
  const { directory, now } = service;

  app.get("/admin/users", (c) => {
    const query = readQuery(
      c,
      z.object({
        text: text(200).optional(),
        kind: z.enum(["all", "unverified", "admin"]).optional(),
        sort: z.enum(["newest", "oldest", "last_seen", "email"]).optional(),
        limit: z.coerce.number().int().min(1).optional(),
      }),
    );
    return c.json({ users: listUsers(directory, query) });
  });
  app.get("/admin/overview", (c) => c.json(overview(service)));

  app.get("/admin/activity", (c) => {
    const { limit, user_id } = readQuery(
      c,
      z.object({ limit: count(1_000, 100), user_id: text(100).optional() }),
    );
    return c.json({ events: readAdminLog(directory, limit, user_id) });
  });

  app.get("/admin/errors", (c) => {
    const { days } = readQuery(c, z.object({ days: count(DAYS_KEPT, 7) }));
    return c.json({ buckets: failuresByDay(directory, daysAgo(now(), days)) });
  });

  app.get("/admin/tenant-status", (c) => {
    // The staff member's own account is open, so it has the newest tables.
    const statuses = tenantStatuses(directory, migrationCount(c.var.account));
    return c.json({ users: statuses.length, statuses });
  });
}

function accountRoutes(app: App, service: Service): void {
  const { directory } = service;
  const userOf = (c: Context): Identity =>
    orNotFound(
      directory.get<Identity>("SELECT * FROM identities WHERE id = ?", c.req.param("id") ?? ""),
    );

  app.get("/admin/users/:id/health", (c) => {
    const user = orNotFound(findUser(directory, c.req.param("id")));
    return c.json(healthOf(service, user, migrationCount(c.var.account)));
  });

  app.post("/admin/users/:id/resend-verify", async (c) =>
    c.json(await resendConfirmation(service, c.var.session.userId, userOf(c))),
  );

  app.post("/admin/users/:id/email", async (c) => {
    const mail = await readBody(
      c,
      z.object({
        subject: text(200).trim().min(1, "is missing"),
        text: text().trim().min(1, "is missing"),
      }),
    );
    return c.json(await emailUser(service, c.var.session.userId, userOf(c), mail), 201);
  });

  app.patch("/admin/users/:id/comms", async (c) => {
    const wanted = await readBody(
      c,
      z.object({ sms_suspended: z.boolean(), voice_suspended: z.boolean() }),
    );
    suspendSending(service, c.var.session.userId, userOf(c), wanted);
    return c.json({ ok: true });
  });

  app.delete("/admin/users/:id", async (c) => {
    const { confirm_email } = readQuery(c, z.object({ confirm_email: text(254).default("") }));
    return c.json(await removeUser(service, c.var.session.userId, userOf(c), confirm_email));
  });

  app.post("/admin/users/:id/grant-credits", () => {
    throw refuse(
      "CONFLICT",
      "Halvery holds no credit to grant: each account pays for its texts and calls in its own Twilio account.",
    );
  });
}

function maintenanceRoutes(app: App, service: Service): void {
  const { directory } = service;
  const accountOf = (email: string) =>
    service.account(orNotFound(identityByEmail(directory, email)).id);
  const staffOf = (c: { var: { session: { userId: string } } }) => c.var.session.userId;

  app.post("/admin/age-user-data", async (c) => {
    const { email, days } = await readBody(
      c,
      z.object({ email: emailAddress, days: z.number().int().min(1).max(3_650) }),
    );
    const account = accountOf(email);
    const records = await ageRecords(account, days);
    logAction(service, staffOf(c), `made the records of ${email} ${days} days older`, account.id);
    return c.json({ ok: true, records });
  });

  app.post("/admin/demo-fixup", async (c) => {
    const { email } = await readBody(c, z.object({ email: emailAddress }));
    const account = accountOf(email);
    const renewed = renewExamples(account);
    logAction(service, staffOf(c), `renewed the example records of ${email}`, account.id);
    return c.json({ ok: true, ...renewed });
  });

  app.post("/admin/migrate", async (c) => {
    const reply = await updateOutdatedAccounts(service, migrationCount(c.var.account));
    logAction(service, staffOf(c), `had accounts brought up to date: ${reply.updated}`);
    return c.json(reply);
  });

  // People are promised 30 days to restore what they have deleted.
  const purgeQuery = z.object({
    days: z.coerce
      .number()
      .int()
      .min(30, "is less than the 30 that people are promised")
      .default(30),
  });

  app.get("/admin/purge", async (c) => {
    const query = readQuery(c, purgeQuery);
    return c.json(await purgeAll(service, query.days, false));
  });

  app.post("/admin/purge", async (c) => {
    const query = readQuery(c, purgeQuery);
    const reply = await purgeAll(service, query.days, true);
    logAction(
      service,
      staffOf(c),
      `purged what was deleted ${query.days} days ago: ${reply.records}`,
    );
    return c.json(reply);
  });
}

function orNotFound<T>(found: T | undefined): T {
  if (found) return found;
  throw refuse("NOT_FOUND", "There is no such account any more.");
}
