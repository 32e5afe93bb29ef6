import { readdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { admin } from "../../bridge/contract/admin.ts";
import type {
  AccountHealth,
  AdminActivityEvent,
  AdminUserRow,
  ErrorBucket,
} from "../../domain/api/admin.ts";
import { MINUTE_MS } from "../../domain/durations.ts";
import { mailSink } from "../core/mail/testing.ts";
import { ADA, callShop, OWN } from "../phone/testing.ts";
import { type Client, type TestService, testService } from "../testing.ts";
import { step, workflowsOf } from "../workflows/testing.ts";

const BEN = "+14165550112";

async function staffOf({ service, signUp }: TestService): Promise<Client> {
  const staff = await signUp("ops@halvery.test");
  service.directory.run("UPDATE identities SET is_admin = 1 WHERE id = ?", staff.account.id);
  return staff;
}

const activity = async ({ call }: Client) => {
  const { events } = (await call<{ events: AdminActivityEvent[] }>("GET", "/admin/activity")).body;
  return events.map(({ kind, text, email }) => `${kind}: ${text} (${email})`);
};

test("only staff can use the routes of the staff console", async () => {
  const halvery = testService();
  const { call, account } = await halvery.signUp();
  for (const { route: passes } of Object.values(admin)) {
    const [method = "", path = ""] = passes.split(/[ ?]/);
    const { status, body } = await call(method, path.replace(":id", account.id));
    expect([passes, status, body.message]).toEqual([passes, 403, "Admin access required"]);
  }
});

test("the console shows events, and failures by their route", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const halvery = testService();
  const staff = await staffOf(halvery);
  const maya = await halvery.signUp("maya@shop.test");
  await maya.call("PATCH", "/me", { first_name: "Maya", last_name: "Okafor" });
  const rename = (table: string, to: string) =>
    maya.account.write((tx) => void tx.run(`ALTER TABLE ${table} RENAME TO ${to}`));
  rename("tags", "lost");
  await maya.call("POST", "/tags", { name: "VIP", color: "#2563EB" });
  await maya.call("POST", "/tags", { name: "VIP", color: "#2563EB" });
  rename("lost", "tags");
  rename("campaigns", "lost");
  const health = await staff.call<AccountHealth>("GET", `/admin/users/${maya.account.id}/health`);
  expect(health.body.attention).toEqual(["Not all of the account could be read."]);
  rename("lost", "campaigns");
  await halvery.service.tick();

  const { users } = (await staff.call<{ users: AdminUserRow[] }>("GET", "/admin/users")).body;
  expect(users.find(({ email }) => email === "maya@shop.test")).toMatchObject({
    first_name: "Maya",
    last_name: "Okafor",
    email_verified: true,
    phone_count: 0,
    sms_suspended: 0,
  });
  const found = async (query: string) =>
    (await staff.call<{ users: AdminUserRow[] }>("GET", `/admin/users?${query}`)).body.users.map(
      ({ email }) => email,
    );
  expect(await found("text=OKAFOR")).toEqual(["maya@shop.test"]);
  expect(await found("kind=admin")).toEqual(["ops@halvery.test"]);
  expect(await found("sort=email&limit=1")).toEqual(["maya@shop.test"]);
  expect((await staff.call("GET", "/admin/overview")).body).toMatchObject({
    users: 2,
    staff: 1,
    signups_7d: 2,
    errors_24h: 2,
    cron_last_tick: "2027-03-01T09:00:00.000Z",
  });
  const { buckets } = (await staff.call<{ buckets: ErrorBucket[] }>("GET", "/admin/errors")).body;
  expect(buckets).toMatchObject([
    { day: "2027-03-01", method: "POST", route: "/tags", status: 500, count: 2, distinct_users: 1 },
  ]);
  expect(await activity(staff)).toEqual([
    "api: POST /tags answered 500 for the first time today (maya@shop.test)",
    expect.stringContaining("login: Signed in from"),
    "signup: Signed up (maya@shop.test)",
    expect.stringContaining("login: Signed in from"),
    "signup: Signed up (ops@halvery.test)",
  ]);
  const { statuses } = (await staff.call("GET", "/admin/tenant-status")).body;
  expect(statuses).toMatchObject([{ schema_current: true }, { schema_current: true }]);
  halvery.setTime(8 * 24 * 60 * MINUTE_MS);
  expect((await staff.call("GET", "/admin/overview")).body).toMatchObject({
    signups_7d: 0,
    errors_24h: 0,
  });
});

test("texts of a suspended account wait, and are sent after the suspension", async () => {
  const { service, client, twilio, pass } = await callShop();
  // Noon in Toronto.
  service.setTime("2027-03-01T17:00:00Z");
  const staff = await staffOf(service);
  const { id } = client.account;
  await client.call("POST", "/contacts", { first_name: "Ben", phone: BEN });
  const { body } = await client.call<{ campaign: { id: string } }>("POST", "/campaigns", {
    name: "News",
    channel: "sms",
    content: { body: "News" },
    audience_filter: { all: [{ type: "all_contacts" }] },
  });
  const sending = await client.call("POST", `/campaigns/${body.campaign.id}/send-now`);
  expect(sending.body).toEqual({ queued: 1 });
  await workflowsOf(client, service).on(
    "contact.created",
    step("send_sms", { body: "Welcome", to: "{{trigger.phone}}" }),
  );
  const suspend = (sms_suspended: boolean) =>
    staff.call("PATCH", `/admin/users/${id}/comms`, { sms_suspended, voice_suspended: true });
  expect((await suspend(true)).status).toBe(200);

  await client.call("POST", "/contacts", { first_name: "Ada", phone: ADA });
  for (let minute = 0; minute < 3; minute++) await pass(MINUTE_MS);
  expect(twilio.texts).toEqual([]);
  const health = async () =>
    (await staff.call<AccountHealth>("GET", `/admin/users/${id}/health`)).body;
  expect(await health()).toMatchObject({
    attention: ["Texts are suspended.", "Calls are suspended."],
    sms: { failed: 0, last_sent_at: null },
    numbers: { count: 2 },
    errors: [],
  });
  expect((await client.call("POST", "/sms-messages", { to: ADA, body: "Hi" })).body).toMatchObject({
    error: "SUSPENDED",
  });

  await suspend(false);
  await pass(11 * MINUTE_MS);
  for (let minute = 0; minute < 3; minute++) await pass(MINUTE_MS);
  const sent = twilio.texts.map(({ to, body }) => `${to} ${body}`);
  expect(sent.sort()).toEqual([ADA, BEN].flatMap((to) => [`${to} News`, `${to} Welcome`]));
  expect((await health()).sms).toMatchObject({ queued: 0 });
});

test("deleting an account deletes its files, but not the user's own phone number", async () => {
  const { service, client, twilio } = await callShop();
  const staff = await staffOf(service);
  const { id } = client.account;
  const { email } = service.service.directory.get<{ email: string }>(
    "SELECT email FROM identities WHERE id = ?",
    id,
  ) ?? { email: "" };
  const remove = (who: string, address: string) =>
    staff.call("DELETE", `/admin/users/${who}?confirm_email=${encodeURIComponent(address)}`);
  expect((await remove(staff.account.id, "ops@halvery.test")).status).toBe(403);
  expect((await remove(id, "somebody@else.test")).status).toBe(409);
  expect((await remove(id, email)).body).toEqual({
    ok: true,
    tenant_database: { outcome: "dropped" },
    left: null,
  });
  const files = readdirSync(join(service.service.dataDir, "accounts"));
  expect(files.filter((name) => name.includes(id))).toEqual([]);
  expect(twilio.numbers.has(OWN)).toBe(true);
  expect(await activity(staff)).toEqual([
    `admin: ops@halvery.test deleted the account of ${email} (null)`,
    expect.stringContaining("login"),
    expect.stringContaining("signup"),
  ]);
});

test("an email to a user counts as sent only if a mail server accepted it", async () => {
  vi.spyOn(console, "log").mockImplementation(() => {});
  const sink = await mailSink();
  const env: Record<string, string> = { HALVERY_SMTP_URL: sink.url };
  const halvery = testService({ env });
  const staff = await staffOf(halvery);
  const { account } = await halvery.signUp("maya@shop.test");
  const write = () =>
    staff.call("POST", `/admin/users/${account.id}/email`, {
      subject: "Hello",
      text: "One\n\nTwo",
    });
  expect((await write()).body).toEqual({ ok: true });
  const [mail] = await sink.mails();
  expect(mail).toMatchObject({
    to: [{ address: "maya@shop.test" }],
    replyTo: [{ address: "ops@halvery.test" }],
    subject: "Hello",
  });
  delete env.HALVERY_SMTP_URL;
  expect((await write()).body.message).toContain("nothing was sent");
  expect(await activity(staff)).toEqual(
    expect.arrayContaining([
      "admin: ops@halvery.test wrote, but no mail server sent, “Hello” to maya@shop.test (maya@shop.test)",
      "admin: ops@halvery.test mailed “Hello” to maya@shop.test (maya@shop.test)",
    ]),
  );
});

test("maintenance makes records older, renews examples, and purges only what was deleted 30 days ago", async () => {
  const halvery = testService();
  const staff = await staffOf(halvery);
  const { account, call } = await halvery.signUp("maya@shop.test");
  await call("POST", "/contacts", { first_name: "Ada" });
  const { contact } = (
    await call<{ contact: { id: string } }>("POST", "/contacts", { first_name: "Bo" })
  ).body;
  await call("DELETE", `/contacts/${contact.id}`);
  const email = "maya@shop.test";
  expect((await staff.call("POST", "/admin/demo-fixup", { email })).body.seeded).toBeGreaterThan(0);
  await staff.call("POST", "/admin/age-user-data", { email, days: 10 });
  const created = "SELECT created_at AS at FROM contacts WHERE first_name = 'Ada'";
  expect(account.get(created)).toEqual({ at: "2027-02-19T09:00:00.000Z" });

  const purge = async (method: string, days: number) =>
    (await staff.call(method, `/admin/purge?days=${days}`)).body;
  expect(await purge("GET", 30)).toEqual({ accounts: 2, records: 0, failed: 0 });
  expect(await purge("GET", 3)).toMatchObject({ error: "INVALID_QUERY" });
  halvery.setTime(31 * 24 * 60 * MINUTE_MS);
  expect((await purge("POST", 30)).records).toBeGreaterThan(0);
  expect(account.get("SELECT id FROM contacts WHERE id = ?", contact.id)).toBeUndefined();
  expect((await staff.call("POST", "/admin/migrate")).body).toMatchObject({ behind: 0 });
  const credit = await staff.call("POST", `/admin/users/${account.id}/grant-credits`, {});
  expect(credit.body.message).toContain("holds no credit");
});
