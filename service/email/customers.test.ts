import { expect, test, vi } from "vitest";
import { DAY_MS, HOUR_MS } from "../../domain/durations.ts";
import { campaignAccount } from "../campaigns/testing.ts";
import { bodyOf } from "../core/mail/mail.ts";
import { mailSink } from "../core/mail/testing.ts";
import { insert } from "../core/store/account.ts";
import { testService } from "../testing.ts";
import { writeToCustomer } from "./customers.ts";
import { keepFile } from "./kept-files.ts";
import { waitUntilSent } from "./sending.ts";

const to = [{ email: "ada@far.test" }];

test("without a mailbox, the service's mail server sends the email with its files on behalf of the shop", async () => {
  const { url, mails } = await mailSink();
  const halvery = testService({
    env: { HALVERY_SMTP_URL: url, HALVERY_MAIL_FROM: "post@hub.test" },
  });
  const { service } = halvery;
  const { account } = await halvery.signUp("joinery@shop.test");
  const body = await bodyOf({ text: ["Here it is."] });
  const pdf = {
    filename: "Invoice 7.pdf",
    content_type: "application/pdf",
    content: Buffer.from("%PDF"),
  };
  const files = [await keepFile(account, pdf)];
  const id = account.write((tx) =>
    writeToCustomer(service, tx, { to, subject: "Invoice 7", body, files }),
  );
  await waitUntilSent(service, account, id);
  const [mail] = await mails();
  expect(mail).toMatchObject({
    subject: "Invoice 7",
    from: { name: "joinery via Halvery", address: "post@hub.test" },
    replyTo: [{ address: "joinery@shop.test" }],
    attachments: [{ filename: "Invoice 7.pdf" }],
  });
  expect(account.get("SELECT folder FROM email_messages WHERE id = ?", id)).toEqual({
    folder: "sent",
  });
});

test("an urgent email is sent by the service's mail server if the mailbox fails", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const { url, mails } = await mailSink();
  const halvery = testService({ env: { HALVERY_SMTP_URL: url } });
  const { account } = await halvery.signUp();
  account.write((tx) =>
    tx.run(
      `INSERT INTO email_accounts (id, user_id, created_at, updated_at, email_address)
       VALUES ('m', ?, ?, ?, 'me@shop.test')`,
      tx.userId,
      tx.now,
      tx.now,
    ),
  );
  const body = await bodyOf({ text: ["Tomorrow at 9."] });
  account.write((tx) =>
    writeToCustomer(halvery.service, tx, { to, subject: "Reminder", body, isUrgent: true }),
  );
  for (let minute = 0; minute < 10; minute++) {
    await halvery.service.tick();
    halvery.setTime(60_000);
  }
  const subjects = (await mails()).map(({ subject }) => subject);
  expect(subjects.sort()).toEqual(["Reminder", "me@shop.test can't send emails"]);
});

test.each([
  ["a new user", 20, {}, 0],
  ["a user of some days", 300, {}, 8],
  ["a user whose address is allowed", 300, { HALVERY_SIGN_UP: "example.test" }, 0],
])("a shared service limits the emails a day for %s", async (_, most, env, days) => {
  const { url, mails } = await mailSink();
  const halvery = testService({ ownComputer: false, env: { HALVERY_SMTP_URL: url, ...env } });
  const { account } = await halvery.signUp();
  halvery.setTime(days * DAY_MS);
  account.write((tx) =>
    tx.run(
      "INSERT INTO sending_counts VALUES ('hosted email', ?, ?)",
      tx.now.slice(0, 10),
      BigInt(most - 1),
    ),
  );
  const body = await bodyOf({ text: ["Buy now."] });
  const write = (subject: string) =>
    account.write((tx) => writeToCustomer(halvery.service, tx, { to, subject, body }));
  const send = () => waitUntilSent(halvery.service, account, write("Offer"));
  const count = async (subject: string) =>
    (await mails()).filter((mail) => mail.subject === subject).length;
  await send();
  await expect(send()).rejects.toThrow(`Only ${most} emails a day`);
  expect(await count("Offer")).toBe(1);
  // An email that no user waits for is sent when the limit allows it.
  write("Reminder");
  for (let hour = 0; hour < 24; hour++) {
    await halvery.service.tick();
    halvery.setTime(HOUR_MS);
  }
  expect(await count("Reminder")).toBe(1);
  await send();
});

test("without a mailbox and a mail server, writing is refused", async () => {
  const halvery = testService();
  const { account } = await halvery.signUp();
  const body = await bodyOf({ text: ["Hello"] });
  const write = () =>
    account.write((tx) => writeToCustomer(halvery.service, tx, { to, subject: "Hello", body }));
  expect(write).toThrow("Connect a mailbox");
});

test("an email through the user's Resend account comes from their address there, and only once", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const { account, on, resend } = await campaignAccount();
  const body = await bodyOf({ text: ["Here it is."] });
  const content = Buffer.from("%PDF");
  const pdf = { filename: "Quote.pdf", content_type: "application/pdf", content };
  const files = [await keepFile(account, pdf)];
  const from = { send_via: "resend" } as const;
  resend.loseAnswer();
  const id = account.write((tx) =>
    writeToCustomer(on.service, tx, { to, subject: "Quote", body, files, from }),
  );
  for (let minute = 0; minute < 5; minute++) {
    on.setTime(60_000);
    await on.service.tick();
  }
  expect(resend.mails).toHaveLength(1);
  expect(resend.mails[0]).toMatchObject({
    from: '"Ada" <hi@shop.example>',
    to: ["ada@far.test"],
    attachments: [{ filename: "Quote.pdf", content: content.toString("base64") }],
  });
  expect(account.get("SELECT folder FROM email_messages WHERE id = ?", id)).toEqual({
    folder: "sent",
  });
});

test("emails to customers begin with the shop's name, and with its logo if the service has a public address", async () => {
  let publicUrl = "http://localhost:4000";
  const halvery = testService({ publicUrl: () => publicUrl });
  const { account, call } = await halvery.signUp("joinery@shop.test");
  const pixel =
    "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";
  const { body } = await call<{ url: string }>("POST", "/campaigns/upload-image", {
    data_b64: pixel,
  });
  const settings = { business_name: "Ott & Sons", logo_url: body.url };
  expect((await call("PATCH", "/invoice-settings", settings)).status).toBe(200);
  account.write((tx) => insert(tx, "email_accounts", { email_address: "me@shop.test" }));
  const written = async () => {
    const letter = await bodyOf({ text: ["Here it is."] });
    const mail = { to, subject: "Invoice 7", body: letter };
    const id = account.write((tx) => writeToCustomer(halvery.service, tx, mail));
    return (await call<{ body_html: string }>("POST", `/email-messages/${id}/body`)).body.body_html;
  };
  expect(await written()).toMatch(/Ott &amp; Sons.*Here it is/s);
  publicUrl = "https://crm.test";
  expect(await written()).toContain(`https://crm.test${body.url}`);
});
