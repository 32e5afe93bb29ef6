import { expect, test } from "vitest";
import type { EmailDefaults, SendReply } from "../../../domain/api/billing/documents.ts";
import type { PaymentReply } from "../../../domain/api/billing/payments.ts";
import { HOUR_MS } from "../../../domain/durations.ts";
import { mailSink } from "../../core/mail/testing.ts";
import { billingAccount, line } from "../testing.ts";

/** `refuses` is the beginning of a command that the mail server refuses. */
async function mailingShop(publicUrl?: string, refuses?: string) {
  const sink = await mailSink(refuses, refuses && "550 no such person");
  const env: Record<string, string> = {
    HALVERY_SMTP_URL: sink.url,
    HALVERY_MAIL_FROM: "post@hub.test",
  };
  const shop = await billingAccount({ env, publicUrl: publicUrl ? () => publicUrl : undefined });
  const { call } = shop;
  const send = (path: string, body: object = {}) => call<SendReply>("POST", `${path}/send`, body);
  return Object.assign(shop, { ...sink, send, env });
}

const PDF = { mimeType: "application/pdf", disposition: "attachment" };

test("an invoice is emailed with its PDF, and with its link if customers can open that", async () => {
  const shop = await mailingShop("https://crm.shop.example");
  const { call, issued, invoice, send, mails, link } = shop;
  await call("PATCH", "/invoice-settings", { business_tax_id: "12/345" });
  const { id } = await issued({ lines: [line({ unit_price: "200", discount_percent: "50" })] });
  expect((await send(`/invoices/${(await shop.draft()).id}`)).status).toBe(409);
  const request = { request_id: "a", subject: "Your table" };
  expect((await send(`/invoices/${id}`, request)).body).toEqual({ pdf_problem: null });
  // A repeated request after a lost reply.
  await send(`/invoices/${id}`, request);
  const [mail, ...more] = await mails();
  expect(more).toEqual([]);
  expect(mail).toMatchObject({
    subject: "Your table",
    to: [{ address: "ada@tessier.test" }],
    attachments: [{ ...PDF, filename: "Invoice INV-0001.pdf" }],
  });
  expect(mail?.html).toContain(`https://crm.shop.example${await link("invoices", id)}`);
  expect(mail?.html).toContain("USD 100.00");
  expect(mail?.html).toContain("1 × 200.00 · Discount 50%");
  expect(mail?.html).toContain("Tax # 12/345");
  expect((await invoice(id)).sent_at).not.toBeNull();
  const { body } = await call("GET", `/invoices/${id}/email-defaults`);
  expect(body).toMatchObject({
    own_sender: "post@hub.test",
    subject: expect.stringContaining("INV-0001"),
  });
});

test("if two people send the same invoice, the second one is told that it was sent", async () => {
  const { issued, invoice, pay, send, mails } = await mailingShop();
  const { id, sent_at } = await issued();
  expect((await send(`/invoices/${id}`, { sent_at, request_id: "a" })).status).toBe(201);
  expect((await send(`/invoices/${id}`, { sent_at, request_id: "a" })).status).toBe(201);
  const second = await send(`/invoices/${id}`, { sent_at, request_id: "b" });
  const { error, present } = second.body as never as { error: string; present: object };
  expect(error).toBe("CHANGED");
  expect(await mails()).toHaveLength(1);
  await pay(id, "100");
  expect((await send(`/invoices/${id}`, present)).status).toBe(201);
  const seen = { sent_at: (await invoice(id)).sent_at };
  expect((await send(`/invoices/${id}`, seen)).status).toBe(201);
  const [, mail] = await mails();
  expect(mail?.subject).toContain("— paid");
  expect(mail?.text).toContain("invoice INV-0001 for USD 100.00. It is paid,");
});

test("the user's own text is suggested for a paid invoice, but never sent without review", async () => {
  const { call, issued, pay, send, mails } = await mailingShop();
  await call("PATCH", "/invoice-settings", { email_message: "Rechnung: {amount}{due:, bis }." });
  const { id } = await issued();
  await pay(id, "100");
  const { body } = await call("GET", `/invoices/${id}/email-defaults`);
  expect(body).toMatchObject({
    subject: "Invoice INV-0001 from — paid",
    message: "Rechnung: USD 100.00.",
  });
  await send(`/invoices/${id}`);
  expect((await mails())[0]?.text).toContain("It is paid, and nothing is left to do.");
});

test("the dialog proposes people of a company, notices missing bank details, and reminds a late customer", async () => {
  const { call, service, issued, send, mails } = await mailingShop();
  const { company } = (
    await call<{ company: { id: string } }>("POST", "/companies", { name: "Northwind" })
  ).body;
  const person = { first_name: "Bo", email: "bo@northwind.test", company_id: company.id };
  await call("POST", "/contacts", person);
  const { id } = await issued({ contact_id: null, company_id: company.id });
  const defaults = async () =>
    (await call<EmailDefaults>("GET", `/invoices/${id}/email-defaults`)).body;
  expect(await defaults()).toMatchObject({
    has_address: false,
    people: [{ email: "bo@northwind.test", name: "Bo" }],
    how_to_pay: "missing",
  });
  expect((await send(`/invoices/${id}`)).status).toBe(409);

  // The invoice was issued without bank details, so it shows today's.
  await call("PATCH", "/invoice-settings", { payment_instructions: "IBAN DE02" });
  await send(`/invoices/${id}`, { to: "bo@northwind.test" });
  expect((await mails())[0]?.text).toContain("How to pay\nIBAN DE02");
  expect(await defaults()).toMatchObject({
    has_address: true,
    how_to_pay: "details",
    subject: expect.stringContaining("Invoice INV-0001"),
  });
  service.setTime("2027-03-16T09:00:00Z");
  expect(await defaults()).toMatchObject({
    subject: "Reminder: invoice INV-0001, USD 100.00",
    message: expect.stringContaining("was due on Mar 15, 2027"),
  });
  await call("PATCH", "/me", { country: "GB" });
  expect(await defaults()).toMatchObject({
    message: expect.stringContaining("was due on 15 Mar 2027"),
  });
});

test("quotes and credit notes are emailed, too, without a link if customers can't reach the service", async () => {
  const { account, issued, quoted, quote, credit, send, mails } = await mailingShop();
  const { id } = await quoted();
  await send(`/quotes/${id}`);
  const note = (await credit((await issued()).id, "10")).body.credit_note;
  await send(`/credit-notes/${note.id}`);
  const all = await mails();
  expect(all.map(({ attachments }) => attachments[0]?.filename)).toEqual([
    "Quote QT-0001.pdf",
    "Credit note CN-0001.pdf",
  ]);
  for (const { html } of all) expect(html).not.toContain("<a ");
  expect((await quote(id)).sent_at).not.toBeNull();
  const log = account.all(
    "SELECT action, metadata ->> 'sent_to' AS who FROM activity WHERE action LIKE '%_sent'",
  );
  expect(log).toEqual([
    { action: "quote_sent", who: "ada@tessier.test" },
    { action: "credit_note_sent", who: "ada@tessier.test" },
  ]);
});

test("a document isn't sent if no server took it, and the log names only the people who got it", async () => {
  const { account, issued, invoice, send, env } = await mailingShop(undefined, "RCPT TO:<bad@");
  const { id } = await issued();
  expect((await send(`/invoices/${id}`, { to: "not an address" })).status).toBe(400);
  expect((await send(`/invoices/${id}`, { to: "bad@shop.test" })).status).toBe(502);
  expect((await invoice(id)).sent_at).toBeNull();

  const { body } = await send(`/invoices/${id}`, { to: "good@shop.test, bad@shop.test" });
  expect(body.pdf_problem).toContain("bad@shop.test: ");
  expect((await invoice(id)).sent_at).not.toBeNull();
  const [entry] = account.all(
    "SELECT metadata ->> 'sent_to' AS who FROM activity WHERE action = 'invoice_sent'",
  );
  expect(entry).toEqual({ who: "good@shop.test" });

  delete env.HALVERY_SMTP_URL;
  expect((await send(`/invoices/${id}`)).body).toMatchObject({ error: "EMAIL_NOT_CONFIGURED" });
});

test("a payment gets one receipt, and counts even if that can't be sent", async () => {
  const { issued, invoice, pay, mails, env } = await mailingShop();
  const { id } = await issued();
  const wish = { send_receipt: true, request_id: "a" };
  const first = await pay(id, "40", wish);
  expect(await pay(id, "40", wish)).toEqual(first);
  expect((first.body as PaymentReply).payment).toMatchObject({
    receipt_number: "RC-0001",
    receipt_error: null,
  });
  const [mail, ...more] = await mails();
  expect(more).toEqual([]);
  expect(mail?.text).toContain("USD 60.00 is still open.");
  expect(mail?.attachments).toMatchObject([{ ...PDF, filename: "Receipt RC-0001.pdf" }]);
  expect((await invoice(id)).sent_at).toBeNull();

  delete env.HALVERY_SMTP_URL;
  const { body } = await pay(id, "60", { send_receipt: true });
  expect((body as PaymentReply).payment).toMatchObject({
    receipt_number: null,
    receipt_error: expect.stringContaining("Connect a mailbox"),
  });
  expect((await invoice(id)).status).toBe("paid");
});

test("a shared service lends its own address for a few documents a day", async () => {
  const { url, mails } = await mailSink();
  const env = { HALVERY_SMTP_URL: url, HALVERY_MAIL_FROM: "post@hub.test" };
  const { call, issued, service } = await billingAccount({ env, ownComputer: false });
  const { id } = await issued();
  const send = () => call("POST", `/invoices/${id}/send`, { attach_pdf: false });
  for (let time = 0; time < 20; time++) await send();
  expect((await send()).status).toBe(429);
  // One of these emails confirmed the sign-up.
  expect((await mails()).filter(({ subject }) => subject?.includes("INV-0001"))).toHaveLength(20);
  service.setTime(25 * HOUR_MS);
  expect((await send()).status).toBe(201);
});
