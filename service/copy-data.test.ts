import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import type { InvoiceReply } from "../domain/api/billing/invoices.ts";
import { HOUR_MS } from "../domain/durations.ts";
import { line } from "./billing/testing.ts";
import { copyData } from "./copy-data.ts";
import { storeFile } from "./core/files/store.ts";
import { mailSink } from "./core/mail/testing.ts";
import { ADA, callShop } from "./phone/testing.ts";
import { testService } from "./testing.ts";
import { step, workflowsOf } from "./workflows/testing.ts";

function target(): string {
  const folder = mkdtempSync(join(tmpdir(), "halvery-copy-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return join(folder, "copy");
}

test("after yesterday's copy is restored, nobody gets a message twice, and the user chooses the next invoice number", async () => {
  const { url, mails } = await mailSink();
  const env: Record<string, string> = { HALVERY_SMTP_URL: url, HALVERY_MAIL_FROM: "post@hub.test" };
  const { client, service: on, twilio } = await callShop({ env });
  const person = { first_name: "Ada", phone: ADA, email: "ada@tessier.test" };
  const made = await client.call<{ contact: { id: string } }>("POST", "/contacts", person);
  const contact_id = made.body.contact.id;
  const planned = { to: ADA, body: "See you", scheduled_send_at: "2027-03-01T20:00:00Z" };
  expect((await client.call("POST", "/sms-messages", planned)).status).toBe(201);
  const workflows = workflowsOf(client, on);
  const daily = { recurrence: "daily", time_of_day: "19:00", timezone: "UTC" } as const;
  const greeting = await workflows.create({
    trigger_type: "scheduled",
    trigger_config: daily,
    steps: [step("send_sms", { to: ADA, body: "Good evening" })],
  });
  const issue = async ({ call }: Pick<typeof client, "call">) => {
    const dates = { issue_date: "2027-03-01", due_date: "2027-03-15" };
    const rest = { company_id: null, notes: null, terms: null, taxes: [], charges: [] };
    const draft = {
      contact_id,
      currency: "USD",
      lines: [line()],
      sync_time: true,
      ...dates,
      ...rest,
    };
    const { body } = await call<InvoiceReply>("POST", "/invoices", draft);
    return call<InvoiceReply & { message: string }>("POST", `/invoices/${body.invoice.id}/issue`);
  };
  const { invoice } = (await issue(client)).body;
  const repeats = {
    frequency: "weekly",
    next_run_date: "2027-03-02",
    end_date: null,
    auto_send: true,
  };
  await client.call("PUT", `/invoices/${invoice.id}/recurring`, repeats);
  await on.service.tick();

  const copy = target();
  await copyData(on.service.dataDir, copy);
  const live = async (service: typeof on) => {
    for (let hour = 0; hour < 26; hour++) {
      service.setTime(HOUR_MS);
      for (let times = 0; times < 3; times++) await service.service.tick();
    }
  };
  await live(on);
  const sent = () => twilio.texts.map(({ body }) => body).sort();
  expect(sent()).toEqual(["Good evening", "See you"]);
  expect(await mails()).toHaveLength(1);
  expect((await issue(client)).body.invoice.number).toBe("INV-0003");
  on.service.close();

  const again = testService({ dataDir: copy, env: { ...twilio.env, ...env } });
  again.setTime(on.service.now().toISOString());
  const call = again.as(client.token);
  for (let times = 0; times < 5; times++) {
    again.setTime(10_000);
    await again.service.tick();
  }
  expect(sent()).toEqual(["Good evening", "See you"]);
  expect(await mails()).toHaveLength(1);
  const { runs } = (await call<{ runs: object[] }>("GET", `/workflows/${greeting.id}/runs`)).body;
  expect(runs).toMatchObject([
    { status: "failed", error: expect.stringContaining("may have been done") },
  ]);

  const refused = await issue({ call });
  expect([refused.status, refused.body.message]).toEqual([
    409,
    expect.stringContaining("INV-0002"),
  ]);
  await call("PATCH", "/invoice-settings", { next_number: 4 });
  expect((await issue({ call })).body.invoice.number).toBe("INV-0004");
  // Twilio can tell that it has received the text.
  again.setTime(HOUR_MS / 4);
  for (let times = 0; times < 3; times++) await again.service.tick();
  const text = again.service
    .account(client.account.id)
    .get("SELECT twilio_sid, error_message FROM sms_messages WHERE body = 'See you'");
  expect(text).toEqual({ twilio_sid: expect.any(String), error_message: null });
  // Messages that are due later are sent as usual.
  await live(again);
  expect(sent()).toEqual(["Good evening", "Good evening", "See you"]);
});

test("a copy ignores files that are deleted meanwhile, and contains damaged accounts as they are", async () => {
  const tests = testService();
  const clients = await Promise.all(Array.from({ length: 4 }, () => tests.signUp()));
  const [first, second, third, fourth] = clients.map(({ account }) => account);
  for (const { account } of clients) {
    await storeFile(account, Buffer.from("photo"), (tx) => tx.run("SELECT 1"));
  }
  tests.service.close();
  writeFileSync(second?.path ?? "", "no database at all".repeat(500));
  const { dataDir } = tests.service;
  const copy = target();
  // Creates and deletes databases while the copy is made.
  const passing = Array.from({ length: 20 }, (_, i) =>
    join(dataDir, "accounts", `passing-${i}.db`),
  );
  let isCopied = false;
  const churn = (async () => {
    while (!isCopied) {
      for (const path of passing) copyFileSync(first?.path ?? "", path);
      await setImmediate();
      for (const path of passing) rmSync(path);
      await setImmediate();
    }
  })();
  const damaged = await copyData(dataDir, copy).finally(() => {
    isCopied = true;
  });
  await churn;
  expect(damaged).toEqual([second?.path]);
  const names = readdirSync(join(copy, "accounts")).filter((name) => /^[^p].*\.db$/.test(name));
  expect(names.sort()).toEqual(
    [first, second, third, fourth].map((account) => `${account?.id}.db`).sort(),
  );
});

test("a copy that fails leaves no incomplete folder", async () => {
  const tests = testService();
  await tests.signUp();
  const copy = target();
  vi.spyOn(console, "error").mockImplementation(() => {});
  const { dataDir } = tests.service;
  // This folder has the name of a database, but can't be read as one.
  mkdirSync(join(dataDir, "accounts", "folder.db"));
  await expect(copyData(dataDir, copy)).rejects.toThrow();
  expect(readdirSync(join(copy, ".."))).toEqual([]);
  expect(existsSync(copy)).toBe(false);
});

test("an empty database file is never filled with tables", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const tests = testService({ ownComputer: false });
  const client = await tests.signUp();
  const { path } = client.account;
  tests.service.close();
  truncateSync(path, 0);
  tests.restart();
  await tests.service.tick();
  const { body } = await client.call("GET", "/custom-fields");
  expect(body.error).toBe("RECORDS_UNAVAILABLE");
  expect(readdirSync(join(path, "..")).filter((name) => name.endsWith("-wal"))).toEqual([]);
});
