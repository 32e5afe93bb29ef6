import { expect, test } from "vitest";
import type { InvoiceScheduleReply } from "../../../domain/api/billing/invoices.ts";
import type { DashboardFigures } from "../../../domain/api/dashboard.ts";
import { nextRepeatDate } from "../../../domain/invoices.ts";
import { mailSink } from "../../core/mail/testing.ts";
import { noteNumbersSetBack } from "../../core/store/restored.ts";
import { backupOf, password, restore } from "../../data/testing.ts";
import { sendReceiptLater } from "../emails/receipts.ts";
import { recordDeposit, recordPayment } from "../payments.ts";
import { quoteById } from "../quotes/quotes.ts";
import { billingAccount, line } from "../testing.ts";
import { stepDue } from "./reminders.ts";

const schedule = (fields: object = {}) => ({
  frequency: "monthly",
  next_run_date: "2027-03-31",
  end_date: null,
  auto_send: false,
  ...fields,
});

test.each([
  ["monthly", "2027-01-31", ["2027-02-28", "2027-03-31", "2027-04-30"]],
  ["quarterly", "2027-11-30", ["2028-02-29", "2028-05-30", "2028-08-30"]],
  ["yearly", "2028-02-29", ["2029-02-28", "2030-02-28", "2031-02-28"]],
  ["weekly", "2027-12-27", ["2028-01-03", "2028-01-10", "2028-01-17"]],
] as const)("%s from %s on", (frequency, first, dates) => {
  let date: string = first;
  expect(dates.map(() => (date = nextRepeatDate(first, frequency, date)))).toEqual(dates);
});

test("an invoice repeats once for each date, even if the computer was off on some", async () => {
  const { service, call, issued, list } = await billingAccount();
  const { id } = await issued();
  const path = `/invoices/${id}/recurring`;
  const body = schedule({ next_run_date: "2027-03-01", frequency: "weekly" });
  await call("PUT", path, body);
  await service.service.tick();
  expect((await list()).total).toBe(2);
  // A repeated request after a lost reply.
  const again = await call<InvoiceScheduleReply>("PUT", path, body);
  expect(again.body.schedule?.next_run_date).toBe("2027-03-08");
  await service.passDays(3);
  expect((await list()).total).toBe(2);

  service.setTime("2027-03-17T10:00:00Z");
  await service.service.tick();
  await service.service.tick();
  const { invoices, total } = await list();
  expect(total).toBe(4);
  expect(invoices[0]).toMatchObject({
    status: "draft",
    issue_date: "2027-03-17",
    due_date: "2027-03-31",
    total: { display: "100.00" },
    first_invoice_id: id,
  });
  // Otherwise, the customer would get two invoices each week.
  const own = await call("PUT", `/invoices/${invoices[0]?.id}/recurring`, schedule());
  expect(own.body.message).toContain("Change that on INV-0001.");
  await call("DELETE", `/invoices/${id}`);
  await service.passDays(14);
  expect((await list()).total).toBe(4);
});

test("an invoice names the others that repeat for its customer, but not the one that it repeats", async () => {
  const { service, call, issued, draft, invoice, list } = await billingAccount();
  const [old, raised, once] = [await issued(), await issued(), await draft()];
  const repeat = (id: string) =>
    call("PUT", `/invoices/${id}/recurring`, schedule({ next_run_date: "2027-03-01" }));
  await repeat(old.id);
  await service.service.tick();
  const copy = (await list()).invoices.find(({ first_invoice_id }) => first_invoice_id === old.id);
  const named = async ({ id }: { id: string }) =>
    (await invoice(id)).other_repeats?.map(({ number }) => number) ?? [];
  expect([await named(old), await named(raised)]).toEqual([[], ["INV-0001"]]);
  await repeat(raised.id);
  expect([await named(old), await named(raised)]).toEqual([["INV-0002"], ["INV-0001"]]);
  expect([await named(copy as never), await named(once)]).toEqual([
    ["INV-0002"],
    ["INV-0001", "INV-0002"],
  ]);
  await call("DELETE", `/invoices/${old.id}/recurring`);
  expect(await named(raised)).toEqual([]);
});

test("a schedule that a colleague has stopped isn't started again by an open form", async () => {
  const { call, issued } = await billingAccount();
  const path = `/invoices/${(await issued()).id}/recurring`;
  await call("PUT", path, schedule({}));
  await call("DELETE", path);
  const { status, body } = await call(
    "PUT",
    path,
    schedule({ goes_on: true, before: schedule({}) }),
  );
  expect([status, body]).toMatchObject([409, { error: "CONFLICT" }]);
  expect((await call<InvoiceScheduleReply>("GET", path)).body.schedule).toBeNull();
});

test("a schedule that is saved unchanged keeps the 31st, and makes no invoices after its end", async () => {
  const { service, call, issued, list } = await billingAccount();
  const path = `/invoices/${(await issued()).id}/recurring`;
  const save = async (fields: object) =>
    (await call<InvoiceScheduleReply>("PUT", path, schedule(fields))).body.schedule;
  await save({});
  service.setTime("2027-03-31T20:00:00Z");
  await service.service.tick();
  // In April, the date is the 30th.
  const kept = await save({ next_run_date: "2027-04-30", auto_send: true });
  expect(kept?.next_run_date).toBe("2027-04-30");
  await save({ next_run_date: "2027-04-30" });
  service.setTime("2027-04-30T20:00:00Z");
  await service.service.tick();
  const { body } = await call<InvoiceScheduleReply>("GET", path);
  expect(body.schedule?.next_run_date).toBe("2027-05-31");
  // Somebody has had the form open since the morning.
  expect(await save({ next_run_date: "2027-04-30", end_date: "2027-05-15" })).toBeNull();
  await service.passDays(40);
  expect((await list()).total).toBe(3);
});

test("an invoice of the 31st that repeats from April 30 also repeats on May 31", async () => {
  const { service, call, issued } = await billingAccount();
  const { id } = await issued({ issue_date: "2027-03-31", due_date: "2027-04-14" });
  const path = `/invoices/${id}/recurring`;
  await call("PUT", path, schedule({ next_run_date: "2027-04-30" }));
  service.setTime("2027-04-30T20:00:00Z");
  await service.service.tick();
  const { body } = await call<InvoiceScheduleReply>("GET", path);
  expect(body.schedule?.next_run_date).toBe("2027-05-31");
});

test("a schedule issues and emails its invoices, and says why if it can't", async () => {
  const { url, mails } = await mailSink();
  const env: Record<string, string> = { HALVERY_SMTP_URL: url, HALVERY_MAIL_FROM: "post@hub.test" };
  const { service, account, call, issued, list, invoice } = await billingAccount({ env });
  const { id } = await issued();
  const body = schedule({ next_run_date: "2027-03-01", auto_send: true });
  await call("PUT", `/invoices/${id}/recurring`, body);
  await service.service.tick();
  await service.service.tick();
  expect(await mails()).toMatchObject([
    {
      subject: expect.stringContaining("Invoice INV-0002"),
      attachments: [{ filename: "Invoice INV-0002.pdf" }],
    },
  ]);
  const [copy] = (await list()).invoices;
  expect(await invoice(copy?.id ?? "")).toMatchObject({
    number: "INV-0002",
    status: "issued",
    sent_at: expect.any(String),
  });

  delete env.HALVERY_SMTP_URL;
  service.setTime("2027-04-01T10:00:00Z");
  await service.service.tick();
  const { body: reply } = await call<InvoiceScheduleReply>("GET", `/invoices/${id}/recurring`);
  expect(reply.schedule?.last_error).toContain("INV-0003 was issued, but not sent:");
  const task = { title: "Send invoice INV-0003 to Ada Tessier" };
  expect(account.all("SELECT title FROM tasks")).toEqual([task]);

  // If its date is long over, an invoice stays a draft.
  service.setTime("2027-07-20T10:00:00Z");
  await service.service.tick();
  const counts = account.all("SELECT status, count(*) AS n FROM invoices GROUP BY status");
  expect(counts).toEqual([
    { status: "draft", n: 2 },
    { status: "issued", n: 4 },
  ]);
});

test("an automatic invoice counts as sent only when a mail server has taken it", async () => {
  const { url } = await mailSink("RCPT TO:", "550 no such person");
  const env = { HALVERY_SMTP_URL: url, HALVERY_MAIL_FROM: "post@hub.test" };
  const { service, account, call, issued, list } = await billingAccount({ env });
  const path = `/invoices/${(await issued()).id}/recurring`;
  await call("PUT", path, schedule({ next_run_date: "2027-03-01", auto_send: true }));
  await service.passDays(2);
  expect((await list()).invoices[0]).toMatchObject({ number: "INV-0002", sent_at: null });
  const { body } = await call<InvoiceScheduleReply>("GET", path);
  expect(body.schedule?.last_error).toContain("INV-0002 was issued, but not sent: The mail server");
  const task = { title: "Send invoice INV-0002 to Ada Tessier" };
  expect(account.all("SELECT title FROM tasks")).toEqual([task]);
});

test("an automatic email that still waits is replaced if the user sends the invoice by hand", async () => {
  const { url, mails } = await mailSink();
  const env = { HALVERY_SMTP_URL: "smtp://127.0.0.1:1", HALVERY_MAIL_FROM: "post@hub.test" };
  const { service, call, issued, list } = await billingAccount({ env });
  const path = `/invoices/${(await issued()).id}/recurring`;
  await call("PUT", path, schedule({ next_run_date: "2027-03-01", auto_send: true }));
  for (let times = 0; times < 3; times++) {
    service.setTime(60_000);
    await service.service.tick();
  }
  env.HALVERY_SMTP_URL = url;
  const [copy] = (await list()).invoices;
  const { status } = await call("POST", `/invoices/${copy?.id}/send`, { sent_at: null });
  expect(status).toBe(201);
  await service.passDays(2);
  expect(await mails()).toHaveLength(1);
});

const steps = { days: [3, 10], before: [5] };
const invoice = { due_date: "2027-03-15", sent_on: "2027-03-01", last_step: null };

test.each([
  ["nothing is due yet", "2027-03-09", {}, undefined],
  ["five days before", "2027-03-10", {}, -5],
  ["the invoice only just arrived", "2027-03-11", { sent_on: "2027-03-10" }, undefined],
  ["an early one is too late on the due date", "2027-03-15", {}, undefined],
  ["three days late", "2027-03-18", { last_step: -5 }, 3],
  ["it was reminded already", "2027-03-20", { last_step: 3 }, undefined],
  ["it was first sent after its due date", "2027-03-21", { sent_on: "2027-03-20" }, undefined],
  ["three days after that", "2027-03-23", { sent_on: "2027-03-20" }, 3],
  ["one for all steps while the computer was off", "2027-03-30", { last_step: -5 }, 10],
])("reminders: %s", (_, today, fields, step) => {
  expect(stepDue(steps, { ...invoice, ...fields }, today)).toBe(step);
});

test("reminders go only to customers who got the invoice and still owe money, once for each step", async () => {
  const { url, mails } = await mailSink();
  const env = { HALVERY_SMTP_URL: url, HALVERY_MAIL_FROM: "post@hub.test" };
  const { service, account, call, issued, pay } = await billingAccount({ env });
  const [owed, paid, refunded, unsent, early, again] = [
    await issued(),
    await issued(),
    await issued(),
    await issued(),
    await issued({ due_date: "2027-03-01" }),
    await issued({ lines: [line({ unit_price: "300" })] }),
  ];
  const sent = JSON.stringify([owed.id, paid.id, refunded.id, early.id, again.id]);
  account.write((tx) =>
    tx.run(
      "UPDATE invoices SET sent_at = ? WHERE id IN (SELECT value FROM json_each(?))",
      tx.now,
      sent,
    ),
  );
  await pay(paid.id, "100");
  await pay(refunded.id, "100");
  const refund = { method: "refund", amount_minor: -3000 } as const;
  account.write((tx) => recordPayment(tx, refunded.id, refund));
  // Half was paid, refunded, and paid again.
  for (const amount_minor of [15000, -15000, 15000]) {
    const method = amount_minor < 0 ? "refund" : "cash";
    account.write((tx) => recordPayment(tx, again.id, { method, amount_minor }));
  }
  service.setTime("2027-03-02T10:00:00Z");
  await call("PUT", "/invoice-settings/reminders", {
    enabled: true,
    days: [3, 3, 0.5],
    before: [],
  });
  // Customers who have opted out of newsletters get reminders, too.
  await call("POST", "/email-suppressions", { emails: ["ada@tessier.test"] });
  await service.passDays(20);
  expect((await mails()).map(({ subject }) => subject).sort()).toEqual([
    "Reminder: invoice INV-0001, USD 100.00",
    "Reminder: invoice INV-0006, USD 150.00",
  ]);
  expect(unsent.sent_at).toBeNull();
});

test("a customer whose deposit was refunded before the invoice is reminded of the invoice", async () => {
  const { url, mails } = await mailSink();
  const env = { HALVERY_SMTP_URL: url, HALVERY_MAIL_FROM: "post@hub.test" };
  const { service, account, call, quoted } = await billingAccount({ env });
  await call("PUT", "/invoice-settings/reminders", { enabled: true, days: [3], before: [] });
  const { id } = await quoted();
  await call("POST", `/quotes/${id}/accept`, {});
  for (const amount_minor of [10_000, -10_000]) {
    const method = amount_minor < 0 ? "refund" : "card";
    account.write((tx) => recordDeposit(tx, quoteById(tx, id), { method, amount_minor }));
  }
  service.setTime("2027-03-02T10:00:00Z");
  const { body } = await call<{ invoice_id: string }>("POST", `/quotes/${id}/convert`);
  await call("POST", `/invoices/${body.invoice_id}/issue`);
  await call("POST", `/invoices/${body.invoice_id}/send`, { sent_at: null });
  await service.passDays(40);
  expect((await mails()).map(({ subject }) => subject)).toEqual([
    expect.stringContaining("Invoice INV-0001"),
    "Reminder: invoice INV-0001, USD 100.00",
  ]);
});

test("a reminder that waits for the mail server isn't sent if the invoice is paid meanwhile", async () => {
  const env = { HALVERY_SMTP_URL: "smtp://127.0.0.1:1", HALVERY_MAIL_FROM: "post@hub.test" };
  const { service, account, call, issued, pay } = await billingAccount({ env });
  const { id } = await issued();
  account.write((tx) => tx.run("UPDATE invoices SET sent_at = ?", tx.now));
  service.setTime("2027-03-02T10:00:00Z");
  await call("PUT", "/invoice-settings/reminders", { enabled: true, days: [3], before: [] });
  const reminder = () =>
    account.get<object>(
      "SELECT folder, send_error FROM email_messages WHERE subject LIKE 'Reminder%'",
    );
  while (!reminder()) await service.passDays(1);
  expect(reminder()).toMatchObject({ folder: "scheduled" });
  await pay(id, "100");
  await service.passDays(2);
  expect(reminder()).toMatchObject({
    folder: "outbox-failed",
    send_error: "Left out: nothing is owed on this invoice any more.",
  });
});

test("if the mail server is down for days, only the last reminder is sent", async () => {
  const { url, mails } = await mailSink();
  const env = { HALVERY_SMTP_URL: "smtp://127.0.0.1:1", HALVERY_MAIL_FROM: "post@hub.test" };
  const { service, account, call, issued } = await billingAccount({ env });
  await issued({ due_date: "2027-03-02" });
  account.write((tx) => tx.run("UPDATE invoices SET sent_at = ?", tx.now));
  await call("PUT", "/invoice-settings/reminders", { enabled: true, days: [1, 3, 5], before: [] });
  await service.passDays(6);
  env.HALVERY_SMTP_URL = url;
  await service.passDays(4);
  expect(await mails()).toHaveLength(1);
});

test("emails that have waited go to the present address, and reminders name the present amount", async () => {
  const { url, mails } = await mailSink();
  const env = { HALVERY_SMTP_URL: "smtp://127.0.0.1:1", HALVERY_MAIL_FROM: "post@hub.test" };
  const { service, account, call, contact, issued, pay } = await billingAccount({ env });
  const { id } = await issued({ due_date: "2027-03-02" });
  account.write((tx) => tx.run("UPDATE invoices SET sent_at = ?", tx.now));
  await call("PUT", "/invoice-settings/reminders", { enabled: true, days: [3], before: [] });
  const repeats = schedule({ next_run_date: "2027-03-05", auto_send: true });
  await call("PUT", `/invoices/${id}/recurring`, repeats);
  await service.passDays(4);
  await call("PATCH", `/contacts/${contact}`, { email: "ada@right.test" });
  await pay(id, "40");
  env.HALVERY_SMTP_URL = url;
  await service.passDays(2);
  const got = (await mails()).map(({ subject, to }) => [subject, to?.[0]?.address]);
  expect(got).toEqual([
    [expect.stringContaining("Invoice INV-0002"), "ada@right.test"],
    ["Reminder: invoice INV-0001, USD 60.00", "ada@right.test"],
  ]);
});

test("emails that have waited aren't sent for void invoices and reversed payments", async () => {
  const { url, mails } = await mailSink();
  const env = { HALVERY_SMTP_URL: "smtp://127.0.0.1:1", HALVERY_MAIL_FROM: "post@hub.test" };
  const { service, account, call, issued, list, pay } = await billingAccount({ env });
  const { id } = await issued();
  const repeats = schedule({ next_run_date: "2027-03-01", auto_send: true });
  await call("PUT", `/invoices/${id}/recurring`, repeats);
  for (let times = 0; times < 2; times++) await service.service.tick();
  const payment = (await pay(id, "100")).body.payment.id;
  account.write((tx) => sendReceiptLater(tx, payment));
  await service.service.tick();
  const copy = (await list()).invoices.find(({ number }) => number === "INV-0002");
  await call("DELETE", `/invoices/${copy?.id}`);
  await call("DELETE", `/invoice-payments/${payment}`);
  env.HALVERY_SMTP_URL = url;
  await service.passDays(2);
  expect(await mails()).toEqual([]);
  const errors = account.all("SELECT send_error FROM email_messages ORDER BY send_error");
  expect(errors).toEqual([
    { send_error: "Left out: this invoice is void." },
    { send_error: "Left out: this payment was reversed." },
  ]);
});

test("reminders and repeated invoices of a company without an email address go where its first invoice was sent", async () => {
  const { url, mails } = await mailSink();
  const env = { HALVERY_SMTP_URL: url, HALVERY_MAIL_FROM: "post@hub.test" };
  const { service, call, issued } = await billingAccount({ env });
  const company = await call<{ company: { id: string } }>("POST", "/companies", {
    name: "Harbour",
  });
  const { id } = await issued({ contact_id: null, company_id: company.body.company.id });
  await call("PUT", "/invoice-settings/reminders", { enabled: true, days: [3], before: [] });
  expect((await call("POST", `/invoices/${id}/send`)).status).toBe(409);
  await call("POST", `/invoices/${id}/send`, { to: "accounts@harbour.test" });
  await call("POST", `/invoices/${id}/send`, { to: "adviser@tax.test" });
  await service.passDays(20);
  expect((await mails()).map(({ to }) => to)).toMatchObject([
    [{ address: "accounts@harbour.test" }],
    [{ address: "adviser@tax.test" }],
    [{ address: "accounts@harbour.test" }],
  ]);
  const again = schedule({ next_run_date: "2027-03-21", auto_send: true });
  await call("PUT", `/invoices/${id}/recurring`, again);
  await service.service.tick();
  await service.service.tick();
  expect((await mails()).at(-1)).toMatchObject({
    subject: expect.stringContaining("Invoice INV-0002"),
    to: [{ address: "accounts@harbour.test" }],
  });
  await call("DELETE", `/companies/${company.body.company.id}`);
  expect((await call("POST", `/invoices/${id}/send`)).status).toBe(409);
});

test("after a restore, nobody gets an invoice or a reminder twice", async () => {
  const { url, mails } = await mailSink();
  const env = { HALVERY_SMTP_URL: url, HALVERY_MAIL_FROM: "post@hub.test" };
  const { service, account, token, call, issued } = await billingAccount({ env });
  const { id } = await issued({ due_date: "2027-03-02" });
  account.write((tx) => tx.run("UPDATE invoices SET sent_at = ?", tx.now));
  const repeats = schedule({ frequency: "weekly", next_run_date: "2027-03-08", auto_send: true });
  await call("PUT", `/invoices/${id}/recurring`, repeats);
  const days = { enabled: true, days: [3, 12], before: [] };
  await call("PUT", "/invoice-settings/reminders", days);
  const client = { account, token, call };
  const data = await backupOf(client);
  const subjects = async () => (await mails()).map(({ subject }) => subject);
  const first = ["Reminder: invoice INV-0001, USD 100.00", expect.stringContaining("INV-0002")];
  await service.passDays(8);
  expect(await subjects()).toEqual(first);
  await restore(client, { data, mode: "replace", password });
  await service.passDays(4);
  expect(await subjects()).toEqual(first);
  const { body } = await call<InvoiceScheduleReply>("GET", `/invoices/${id}/recurring`);
  expect(body.schedule?.last_error).toContain("may have gone out before");
  // The reminder of the 14th and the invoice of the 15th.
  await service.passDays(4);
  expect(await subjects()).toEqual([...first, first[0], expect.stringContaining("Invoice INV-")]);
});

test("after a restore, repeating invoices wait until the next number is confirmed, and are all sent then", async () => {
  const { url, mails } = await mailSink();
  const env = { HALVERY_SMTP_URL: url, HALVERY_MAIL_FROM: "post@hub.test" };
  const { service, account, call, issued, list } = await billingAccount({ env });
  const { id } = await issued();
  const repeats = schedule({ next_run_date: "2027-03-02", auto_send: true });
  await call("PUT", `/invoices/${id}/recurring`, repeats);
  const stopped = async () =>
    (await call<DashboardFigures>("GET", "/dashboard-figures?zone=UTC")).body.stopped;
  expect(await stopped()).toEqual([]);
  service.setTime(1_000);
  account.write(noteNumbersSetBack);
  await service.passDays(1);
  expect(await stopped()).toMatchObject([{ why: expect.stringContaining("1 repeating invoice") }]);
  // Longer than the limit after which invoices are only drafts.
  await service.passDays(62);
  expect(await stopped()).toMatchObject([
    {
      why: expect.stringContaining("3 repeating invoices wait"),
      section: "invoicing?tab=numbering",
    },
  ]);
  expect((await list()).total).toBe(1);
  await call("PATCH", "/invoice-settings", { next_number: 7 });
  for (let times = 0; times < 2; times++) await service.service.tick();
  expect((await mails()).map(({ subject }) => subject?.slice(8, 16)).sort()).toEqual([
    "INV-0007",
    "INV-0008",
    "INV-0009",
  ]);
  expect(await stopped()).toEqual([]);
});

test("a restored customer gets no invoices for the time in which they were deleted, and no reminders then", async () => {
  const { url, mails } = await mailSink();
  const env = { HALVERY_SMTP_URL: url, HALVERY_MAIL_FROM: "post@hub.test" };
  const { service, account, call, contact, issued, list } = await billingAccount({ env });
  const { id } = await issued({ due_date: "2027-03-02" });
  account.write((tx) => tx.run("UPDATE invoices SET sent_at = ?", tx.now));
  const repeats = schedule({ frequency: "weekly", next_run_date: "2027-03-03", auto_send: true });
  await call("PUT", `/invoices/${id}/recurring`, repeats);
  await call("PUT", "/invoice-settings/reminders", { enabled: true, days: [3], before: [] });
  const deleting = { kind: "contacts", ids: [contact] };
  const { body } = await call<{ consequences: string[] }>("POST", "/consequences", deleting);
  expect(body.consequences).toEqual([
    "1 invoice stays unpaid, and no reminders go out for it any more.",
    "1 repeating invoice is made no more.",
  ]);
  await call("DELETE", `/contacts/${contact}`);
  await service.passDays(20);
  const entry = account.get<{ metadata: string }>(
    "SELECT metadata FROM activity WHERE action = 'reminder_failed'",
  );
  expect(entry?.metadata).toContain("was deleted, so nothing is sent");
  await call("POST", "/contacts/restore", { ids: [contact] });
  await service.passDays(1);
  const { invoices } = await list();
  expect(invoices.map(({ status }) => status)).toEqual(["draft", "draft", "draft", "issued"]);
  expect(await mails()).toEqual([]);
});
