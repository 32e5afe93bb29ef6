/*
 * Plays card payments, deposits and refunds through the HTTP routes and customer pages, against a
 * simulated Stripe and a clock that moves when a test sets it. Tests usually build an account with
 * `cardShop`, open a payment page by posting to `/pay` or `/accept`, let `stripe.pay()` settle it,
 * and then compare the invoice, quote or ledger. The program learns of a payment when the
 * customer's page is loaded, when a background tick looks for it, or from a signed webhook, and
 * each payment must count once whichever comes first. Amounts named `minor` are in the smallest
 * unit, so 10000 is USD 100.00.
 */
import { createHmac } from "node:crypto";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { InvoiceReply } from "../../../domain/api/billing/invoices.ts";
import type { DashboardFigures } from "../../../domain/api/dashboard.ts";
import type { ArrivalsReply } from "../../../domain/api/identity.ts";
import type { TasksReply } from "../../../domain/api/tasks.ts";
import { HOUR_MS } from "../../../domain/durations.ts";
import { copyData } from "../../copy-data.ts";
import { mailSink } from "../../core/mail/testing.ts";
import { stripeStandIn, WEBHOOK_SECRET } from "../../core/providers/stripe-testing.ts";
import { backupOf, password, restore } from "../../data/testing.ts";
import { suspend } from "../../sending/suspended.ts";
import { type Client, confirmConnection, testService } from "../../testing.ts";
import { billingAccount, line, seededRandom } from "../testing.ts";

/** An account that is connected to Stripe. */
async function cardShop(publicUrl = "http://localhost", more: Record<string, string> = {}) {
  const stripe = await stripeStandIn();
  // This writes Stripe's settings into the caller's own object and hands that same object to the
  // service. A test that keeps `env` can therefore change `STRIPE_API_URL` halfway through and cut
  // the running service off from Stripe. A copy made here would break those tests.
  const env = Object.assign(more, stripe.env);
  const shop = await billingAccount({ env, publicUrl: () => publicUrl });
  const { call, page } = shop;
  const { body } = await call<{ url: string }>("POST", "/stripe-connect/start");
  const connecting = new URL(body.url).pathname;
  // Entering the key doesn't connect the account yet. The user still has to confirm the
  // connection, which the next step does, and until then no payment page can be opened.
  expect((await page(connecting, { key: "sk_test_secret" })).text).toContain("Go back to Halvery");
  await confirmConnection(shop, { what: "Connect Stripe", whose: "shop@example.test" });
  return Object.assign(shop, { stripe, connecting });
}

test("connecting Stripe can be started only so often", async () => {
  const { call } = await billingAccount();
  const begin = () => call("POST", "/stripe-connect/start");
  // The 50 starts use up what is allowed, so the 51st gets 429. The clock stands still meanwhile,
  // so no allowance comes back during the loop.
  for (let times = 0; times < 50; times++) expect((await begin()).status).toBe(200);
  expect((await begin()).status).toBe(429);
});

test("the key is entered once, stored encrypted, and never shown", async () => {
  const { call, page, connecting, account } = await cardShop();
  expect((await call("GET", "/stripe-connect")).body).toEqual({
    connected: true,
    business_name: null,
    email: "shop@example.test",
    charges_enabled: true,
    livemode: false,
  });
  // `cardShop` has entered a key at this address already, so the link is used up. It answers 410,
  // the same as an address that was never given out.
  expect((await page(connecting)).status).toBe(410);
  expect((await page("/stripe/connect/guessed", { key: "sk_test_other" })).status).toBe(410);
  const row = account.get<{ secret_key: Uint8Array }>("SELECT secret_key FROM stripe_accounts");
  // Latin-1 turns each byte into exactly one character, so a key stored in plain text would be
  // found anywhere in the binary value. UTF-8 could replace bytes that it can't decode.
  expect(Buffer.from(row?.secret_key ?? []).toString("latin1")).not.toContain("sk_test");
});

test("a key that somebody else has entered is not used if the user refuses it", async () => {
  const { call, page, service } = await cardShop();
  await call("POST", "/stripe-connect/disconnect");
  const { body } = await call<{ url: string }>("POST", "/stripe-connect/start");
  // The page needs no login, so whoever holds the link can post a key. That key waits as an
  // arrival until the signed-in user accepts or removes it.
  await page(new URL(body.url).pathname, { key: "sk_test_theirs" });
  const arrived = (client: Pick<Client, "call">) => client.call<ArrivalsReply>("GET", "/arrivals");
  const [theirs] = (await arrived({ call })).body.arrivals;
  // An arrival belongs to one account. Another user neither sees it nor can accept it by its id,
  // and gets the same 410 as for one that is gone.
  const stranger = await service.signUp();
  expect((await arrived(stranger)).body.arrivals).toEqual([]);
  const accept = `/arrivals/${theirs?.id}/accept`;
  expect((await stranger.call("POST", accept)).status).toBe(410);
  // Once the user has removed the arrival, accepting it late must fail too, or a stale browser tab
  // could still connect somebody else's key.
  await call("DELETE", `/arrivals/${theirs?.id}`);
  expect((await call("POST", accept)).status).toBe(410);
  expect((await call("GET", "/stripe-connect")).body).toMatchObject({ connected: false });
});

test("two presses at once lead to one payment, which counts once however it is reported", async () => {
  const { service, issued, invoice, link, page, stripe, ledger } = await cardShop();
  const { id } = await issued();
  const path = await link("invoices", id);
  expect((await page(path)).text).toContain("Pay USD 100.00");
  // Both requests start before either has an answer, so this checks a race. Both must lead to
  // checkout 1: two different pages would let the customer pay twice.
  const presses = await Promise.all([page(`${path}/pay`, {}), page(`${path}/pay`, {})]);
  expect(presses.map(({ headers }) => headers.get("refresh"))).toEqual(
    Array(2).fill("0;url=https://checkout.stripe.test/1"),
  );
  stripe.pay();
  // The restart drops whatever was held in memory between the payment and the customer's return,
  // so the open page has to be known from the stored data.
  service.restart();
  const looks = await Promise.all([page(`${path}?back`), page(`${path}?back`)]);
  for (const { text } of looks) expect(text).toContain("This invoice is paid.");
  // Two page loads have reported the payment at the same time, and this tick looks a third time.
  // The ledger must still hold one row, as `toMatchObject` also compares the length of an array.
  service.setTime(60_000);
  await service.service.tick();
  expect(await invoice(id)).toMatchObject({ status: "paid", amount_paid: { minor: 10000 } });
  expect((await ledger(id)).payments).toMatchObject([{ method: "card", reference: "cs_test_1" }]);
});

test("a payment counts if the customer never returns, and a page with a wrong amount ends", async () => {
  const { service, issued, invoice, ledger, link, page, pay, stripe, account, call, contact } =
    await cardShop();
  const [one, other] = [await issued(), await issued()];
  // This customer pays and never loads the page again, so the tick below is what has to find the
  // payment.
  await page(`${await link("invoices", one.id)}/pay`, {});
  stripe.pay();
  await page(`${await link("invoices", other.id)}/pay`, {});
  // The open page asks for USD 100.00, but 40.00 arrives by another way. The page would now take
  // too much, so the tick ends it, and the next one asks for 10000 - 4000 = 6000.
  await pay(other.id, "40");
  service.setTime(60_000);
  await service.service.tick();
  expect((await invoice(one.id)).status).toBe("paid");
  expect(stripe.sessions[1]?.status).toBe("expired");
  await page(`${await link("invoices", other.id)}/pay`, {});
  expect(stripe.sessions[2]?.amount).toBe(6000);

  // The customer pays in the moment in which the user voids the invoice, so somebody has to decide about the money.
  stripe.pay();
  // The contact is deleted before the money is found. `askOwner` then leaves the contact out of
  // the task but still creates it, because the money has to be settled either way.
  await call("DELETE", `/contacts/${contact}`);
  await call("DELETE", `/invoices/${other.id}?confirm_paid=true`);
  service.setTime(60_000);
  await service.service.tick();
  // The void invoice still shows what came in: 4000 entered by hand and 6000 by card make 10000.
  // The task names just the 60.00 that arrived by card after the invoice was void.
  expect(await invoice(other.id)).toMatchObject({ status: "void", amount_paid: { minor: 10000 } });
  const openTasks = () => account.all("SELECT title FROM tasks WHERE completed_at IS NULL");
  const task = { title: "Give USD 60.00 back, or settle it with Ada Tessier" };
  expect(openTasks()).toEqual([task]);
  // The task is done with the refund, so that nobody gives the money back again.
  const card = (await ledger(other.id)).payments.find(({ method }) => method === "card");
  await call("POST", `/invoice-payments/${card?.id}/refund`, { request_id: "a" });
  expect(openTasks()).toEqual([]);
  // The bank sends the refund back, so the customer's money is with the shop again. The tick an
  // hour later notices this, and the same question has to be open once more.
  stripe.bounceRefund();
  service.setTime(HOUR_MS);
  await service.service.tick();
  expect(openTasks()).toEqual([task]);
});

test("card payments get a receipt automatically, and the log shows a receipt that failed", async () => {
  const { url, mails } = await mailSink();
  const env: Record<string, string> = { HALVERY_SMTP_URL: url, HALVERY_MAIL_FROM: "post@hub.test" };
  const shop = await cardShop(undefined, env);
  const { service, account, issued, quoted, link, page, stripe } = shop;
  // One helper serves both kinds of document, since a quote is paid by accepting it and an invoice
  // through `/pay`. Two returns at once and two ticks afterwards give the receipt four chances to
  // go out twice.
  const payByCard = async (kind: "invoices" | "quotes" = "invoices") => {
    const { id } = kind === "quotes" ? await quoted({ deposit_percent: "25" }) : await issued();
    const path = await link(kind, id);
    await page(`${path}/${kind === "quotes" ? "accept" : "pay"}`, { name: "Ada" });
    stripe.pay();
    await Promise.all([page(`${path}?back`), page(`${path}?back`)]);
    for (let times = 0; times < 2; times++) {
      service.setTime(60_000);
      await service.service.tick();
    }
  };
  await payByCard();
  expect(await mails()).toMatchObject([
    {
      text: expect.stringContaining("Thank you for your payment of USD 100.00"),
      attachments: [{}],
    },
  ]);
  await payByCard("quotes");
  expect((await mails())[1]).toMatchObject({
    text: expect.stringContaining("your deposit of USD 25.00 on quote QT-0001"),
    attachments: [{}],
  });
  // While e-mail is suspended, a receipt has to wait and not get lost. The invoice is paid during
  // the pause, and ten minutes after its end the third mail has gone out.
  account.write((tx) => suspend(tx, ["email"]));
  await payByCard();
  account.write((tx) => suspend(tx, []));
  service.setTime(600_000);
  await service.service.tick();
  expect(await mails()).toHaveLength(3);
  // The service shares this `env` object, so deleting the entry takes the mail server away while
  // it runs. The payments must still go through, and the failure is kept in the activity log.
  delete env.HALVERY_SMTP_URL;
  await payByCard();
  await payByCard("quotes");
  const failed = account.all(
    "SELECT metadata ->> 'number' AS number FROM activity WHERE action = 'receipt_failed'",
  );
  // These are the third invoice and the second quote of the test. INV-0002 is not among them,
  // because its receipt was merely delayed by the suspension.
  expect(failed).toEqual([{ number: "INV-0003" }, { number: "QT-0002" }]);
});

test("payments since a backup or copy was made still count after it is restored, with one receipt", async () => {
  const { url, mails } = await mailSink();
  const env = { HALVERY_SMTP_URL: url, HALVERY_MAIL_FROM: "post@hub.test" };
  const shop = await cardShop(undefined, env);
  const { service, call, token, issued, invoice, ledger, link, page, stripe } = shop;
  const { id } = await issued();
  const path = await link("invoices", id);
  // The backup and the copy are both made after the customer's link exists but before any payment.
  // Neither knows of the payment, the refund or the receipt that follow.
  const data = await backupOf({ call } as Client);
  const copy = mkdtempSync(join(tmpdir(), "halvery-copy-"));
  onTestFinished(() => rmSync(copy, { recursive: true }));
  await copyData(service.service.dataDir, join(copy, "copy"));
  await page(`${path}/pay`, {});
  stripe.pay();
  await page(`${path}?back`);
  // Three ticks a minute apart leave time for work that one tick schedules for a later one, such
  // as a receipt after a payment is found.
  const pass = async (on: typeof service) => {
    for (let times = 0; times < 3; times++) {
      on.setTime(60_000);
      await on.service.tick();
    }
  };
  await pass(service);
  const [payment] = (await ledger(id)).payments;
  await call("POST", `/invoice-payments/${payment?.id}/refund`, { amount: "30", request_id: "a" });
  const minor = async () => (await invoice(id)).amount_paid.minor;
  // 100.00 was paid and 30.00 refunded, which leaves 7000, and one receipt has gone out. Both
  // restored versions below must reach exactly these two numbers.
  expect([await minor(), (await mails()).length]).toEqual([7000, 1]);

  await restore({ call } as Client, { data, mode: "replace", password });
  // Right after the restore the invoice is paid in full, so the payment has been fetched again but
  // not yet the refund. The ticks that follow find the refund and bring the amount back to 7000.
  expect((await invoice(id)).status).toBe("paid");
  await pass(service);
  expect([await minor(), (await mails()).length]).toEqual([7000, 1]);
  service.service.close();

  // A second service runs on the copied directory with the same Stripe and mail settings. Its
  // clock starts on its own, so it is set to the time that the first one had reached.
  const again = testService({ dataDir: join(copy, "copy"), env: { ...stripe.env, ...env } });
  again.setTime(service.service.now().toISOString());
  await pass(again);
  const { body } = await again.as(token)<InvoiceReply>("GET", `/invoices/${id}`);
  expect([body.invoice.amount_paid.minor, (await mails()).length]).toEqual([7000, 1]);
});

test("a payment page whose document is missing after a restore doesn't block other payments", async () => {
  const shop = await cardShop();
  const { service, call, issued, invoice, quoted, quote, link, page, stripe } = shop;
  const client = { call } as Client;
  const { id } = await issued();
  const older = await backupOf(client);
  const lost = await quoted({ deposit_percent: "25" });
  // The quote is created after the older backup and its deposit page is opened before the newer
  // one. Restoring the older backup therefore leaves a payment at Stripe whose quote doesn't exist
  // here.
  await page(`${await link("quotes", lost.id)}/accept`, { name: "Ada" });
  const newer = await backupOf(client);
  stripe.pay();
  await page(`${await link("invoices", id)}/pay`, {});
  stripe.pay();
  stripe.refund(1_000);

  await restore(client, { data: older, mode: "replace", password });
  service.setTime(60_000);
  await service.service.tick();
  // The payment without a quote must not stop the search for the others. The invoice gets its
  // 10000 less the 1000 refunded at Stripe, so 9000.
  expect((await invoice(id)).amount_paid.minor).toBe(9_000);

  // Merging the newer backup brings the quote back, and its deposit counts without another tick:
  // 25 percent of USD 100.00 is 2500.
  await restore(client, { data: newer, mode: "merge" });
  expect(await quote(lost.id)).toMatchObject({ status: "accepted", deposit_paid: { minor: 2500 } });
});

test("a refund whose reply was lost is paid once, and never more than is left", async () => {
  const { service, issued, invoice, ledger, link, page, stripe, call } = await cardShop();
  const { id } = await issued();
  const path = await link("invoices", id);
  await page(`${path}/pay`, {});
  stripe.pay();
  await page(`${path}?back`);
  const payment = (await ledger(id)).payments[0]?.id;
  const refund = (amount: string | undefined, request_id: string) =>
    call("POST", `/invoice-payments/${payment}/refund`, { amount, request_id });

  expect((await refund("1.234,5", "a")).status).toBe(400);
  expect((await refund("100.01", "b")).status).toBe(409);
  // Stripe carries out the refund, but its reply never arrives. The program can't tell this from a
  // refund that failed, so it must neither count it as done nor send it again as a new one.
  stripe.loseAnswersTo("refunds");
  const unsure = await refund("30", "c");
  expect(unsure.body.note).toContain("Stripe didn't answer");
  // The page doesn't know about the refund, so the user tries again.
  expect((await refund("30", "d")).body.message).toContain("under way");
  stripe.loseAnswersTo();
  service.restart();
  service.setTime(60_000);
  await service.service.tick();
  // The same `request_id` as the first attempt now gets that attempt's result. Stripe still has a
  // single refund, so repeating a request is harmless even after a restart.
  expect((await refund("30", "c")).body.note).toContain("issue a credit note");
  expect(stripe.refunds).toHaveLength(1);
  expect((await ledger(id)).payments.at(-1)).toMatchObject({
    method: "card",
    left: { minor: 7000 },
  });
  expect(await invoice(id)).toMatchObject({ status: "partially_paid", balance: { minor: 3000 } });

  // Without an amount, whatever is left is refunded: 10000 - 3000 = 7000. After that nothing is
  // left, so one more request gets 409.
  await refund(undefined, "e");
  expect(stripe.refunds.map(({ amount }) => amount)).toEqual([3000, 7000]);
  expect((await refund(undefined, "f")).status).toBe(409);
  expect((await invoice(id)).balance.minor).toBe(10000);

  // The last refund, of 7000, comes back from the bank. The payment counts for that much again,
  // and the balance falls from 10000 to the 3000 of the first refund.
  stripe.bounceRefund();
  service.setTime(HOUR_MS);
  await service.service.tick();
  expect((await invoice(id)).balance.minor).toBe(3000);
});

test("a quote is accepted by paying its deposit, which counts on the invoice made of it", async () => {
  const { service, call, quoted, quote, invoice, ledger, link, page, payload, stripe } =
    await cardShop();
  const { id } = await quoted({ deposit_percent: "25" });
  const path = await link("quotes", id);
  expect((await page(path)).text).toContain("Accept and pay USD 25.00");
  // A name made of spaces is no name, so it is refused before any payment page is opened. That is
  // why just two sessions are listed further down.
  expect((await page(`${path}/accept`, { name: "  " })).status).toBe(409);
  // If two people want to accept, only the second one's page can be paid.
  await page(`${path}/accept`, { name: "Eve" });
  await page(`${path}/accept`, { name: "Ada T." });
  expect(stripe.sessions.map(({ status }) => status)).toEqual(["expired", "open"]);
  // Pressing accept doesn't accept the quote when it asks for a deposit. It stays open until the
  // money has arrived, and the name is taken from the page that was paid.
  expect((await quote(id)).status).toBe("open");
  stripe.pay();
  expect((await page(`${path}?back`)).text).toContain(
    "Accepted by Ada T. The deposit of USD 25.00 has arrived.",
  );
  expect(await quote(id)).toMatchObject({ accepted_via: "online", deposit_paid: { minor: 2500 } });
  const { body } = await call<TasksReply>("GET", "/tasks?due=today");
  const notes = expect.stringContaining(
    "Ada T. accepted it online and paid the deposit of USD 25.00.",
  );
  expect(body.tasks).toMatchObject([{ notes }]);

  // Two conversions at once must give the same invoice. Two invoices made from one quote would
  // bill the customer twice and leave it unclear which of them holds the deposit.
  const ids = await Promise.all(
    [1, 2].map(() => call<{ invoice_id: string }>("POST", `/quotes/${id}/convert`)),
  );
  expect(ids[0]?.body).toEqual(ids[1]?.body);
  const draft = await call<InvoiceReply>("GET", `/invoices/${ids[0]?.body.invoice_id}`);
  // The deposit is deducted from the draft at once: 10000 - 2500 = 7500. The tick that follows
  // looks at the same payment again and must not add it a second time.
  expect(draft.body.invoice).toMatchObject({ status: "draft", balance: { minor: 7500 } });
  service.setTime(60_000);
  await service.service.tick();
  expect((await quote(id)).deposit_paid.minor).toBe(2500);

  // A refund of the deposit also counts on the next invoice made from the quote.
  const [deposit] = (await ledger(draft.body.invoice.id)).payments;
  await call("POST", `/invoice-payments/${deposit?.id}/refund`, { amount: "10", request_id: "a" });
  expect(await quote(id)).toMatchObject({
    deposit_paid: { minor: 1500 },
    deposit_refunded: { minor: 1000 },
  });
  await call("DELETE", `/invoices/${draft.body.invoice.id}`);
  const convert = async () =>
    (await call<{ invoice_id: string }>("POST", `/quotes/${id}/convert`)).body.invoice_id;
  const next = await convert();
  // The first draft was deleted, so the quote can be converted again. What remains of the deposit
  // moves along: 2500 - 1000 = 1500, and 10000 - 1500 = 8500.
  expect((await invoice(next)).balance.minor).toBe(8500);
  // The deposit was paid in dollars and can't be deducted from an amount in yen, so the currency
  // is fixed as long as money is on the invoice.
  const yen = payload({ currency: "JPY", lines: [line({ unit_price: "10000" })] });
  expect((await call("PATCH", `/invoices/${next}`, yen)).body.message).toContain(
    "USD 15.00 was paid on this already",
  );
  await call("POST", `/invoices/${next}/issue`);
  await call("DELETE", `/invoices/${next}?confirm_paid=true`);
  const last = await convert();
  expect((await invoice(last)).balance.minor).toBe(8500);
  // Voiding an issued invoice frees the deposit as deleting a draft does. It may count on one
  // invoice at a time, so the void one drops to 0 while the new one owes 8500.
  expect(await invoice(next)).toMatchObject({ status: "void", amount_paid: { minor: 0 } });
});

test("nobody is asked to pay again while Stripe can't say whether they have paid", async () => {
  const env: Record<string, string> = {};
  const { issued, link, page, stripe } = await cardShop(undefined, env);
  const path = await link("invoices", (await issued()).id);
  await page(`${path}/pay`, {});
  stripe.pay();
  // Nothing listens on this port, so requests to Stripe fail at once. The payment has been made by
  // then, but the program can't find out.
  env.STRIPE_API_URL = "http://127.0.0.1:1";
  // The first address says that the customer comes from a finished payment, the second says
  // nothing. Neither may offer the pay button while the answer is open, or the customer could pay
  // again.
  for (const address of [`${path}?paid=cs_test_1`, path]) {
    const { text } = await page(address);
    expect(text).toContain("Your payment is being checked.");
    expect(text).not.toContain("Pay USD");
  }
  Object.assign(env, stripe.env);
  expect((await page(path)).text).toContain("This invoice is paid.");
});

test("a customer who has paid a deposit in time isn't told that the quote has expired", async () => {
  const env: Record<string, string> = {};
  const { service, quoted, link, page, stripe } = await cardShop(undefined, env);
  const path = await link("quotes", (await quoted({ deposit_percent: "25" })).id);
  await page(`${path}/accept`, { name: "Ada" });
  stripe.pay();
  env.STRIPE_API_URL = "http://127.0.0.1:1";
  // The customer returns in time, but Stripe can't confirm the payment. This visit has to be
  // remembered, because the next one takes place after the quote's last day.
  await page(`${path}?paid=cs_test_1`);
  service.setTime("2027-03-17T09:00:00Z");
  expect((await page(path)).text).toContain("Your payment is being checked.");
  Object.assign(env, stripe.env);
  expect((await page(path)).text).toContain("Accepted by Ada.");
});

test("declining a quote ends the payment page on which somebody else would accept it", async () => {
  const env: Record<string, string> = {};
  const { quoted, quote, link, page, stripe } = await cardShop(undefined, env);
  const openCheckout = async () => {
    const { id } = await quoted({ deposit_percent: "25" });
    const path = await link("quotes", id);
    await page(`${path}/accept`, { name: "Ada" });
    return { id, decline: () => page(`${path}/decline`, { reason: "" }) };
  };
  const open = await openCheckout();
  // Declining has to end the payment page as well. Otherwise somebody could still pay there and
  // accept a quote that was declined.
  await open.decline();
  expect((await quote(open.id)).status).toBe("declined");
  expect(() => stripe.pay()).toThrow("over");

  const paid = await openCheckout();
  stripe.pay();
  // The payment came first but hadn't been noticed. Declining asks Stripe before it changes the
  // quote, finds the deposit and leaves the quote accepted.
  expect((await paid.decline()).text).toContain("This quote was accepted already.");
  expect(await quote(paid.id)).toMatchObject({ status: "accepted", accepted_by_name: "Ada" });

  const cutOff = await openCheckout();
  env.STRIPE_API_URL = "http://127.0.0.1:1";
  // If Stripe can't be reached, declining goes through all the same, so an outage doesn't keep the
  // customer from saying no.
  await cutOff.decline();
  expect((await quote(cutOff.id)).status).toBe("declined");
});

test("a deposit that arrives after the invoice is paid creates a task", async () => {
  const { service, account, call, quoted, invoice, link, page, pay, stripe } = await cardShop();
  const { id } = await quoted({ deposit_percent: "25" });
  await page(`${await link("quotes", id)}/accept`, { name: "Ada" });
  // The user accepts the quote without waiting for the deposit, while the customer's page stays
  // open. The invoice is then paid in full, so the deposit comes on top: 10000 + 2500 = 12500.
  await call("POST", `/quotes/${id}/accept`, {});
  const { body } = await call<{ invoice_id: string }>("POST", `/quotes/${id}/convert`);
  await call("POST", `/invoices/${body.invoice_id}/issue`);
  await pay(body.invoice_id, "100");
  // The customer still had the payment page open.
  stripe.pay();
  await service.service.tick();
  expect((await invoice(body.invoice_id)).amount_paid.minor).toBe(12500);
  expect(account.all("SELECT title FROM tasks")).toEqual([
    { title: "Give USD 25.00 back, or settle it with Ada Tessier" },
  ]);
});

test("a deposit in dollars doesn't count on an invoice that was changed to yen", async () => {
  const { service, account, call, quoted, quote, invoice, link, page, payload, stripe } =
    await cardShop();
  const { id } = await quoted({ deposit_percent: "25" });
  await page(`${await link("quotes", id)}/accept`, { name: "Ada" });
  await call("POST", `/quotes/${id}/accept`, {});
  const { body } = await call<{ invoice_id: string }>("POST", `/quotes/${id}/convert`);
  // The currency can still be changed here because nothing has been paid yet. The deposit arrives
  // afterwards in dollars, so it stays on the quote, the yen invoice counts 0, and a task asks
  // what to do with it.
  await call("PATCH", `/invoices/${body.invoice_id}`, payload({ currency: "JPY" }));
  stripe.pay();
  await service.service.tick();
  expect((await invoice(body.invoice_id)).amount_paid.minor).toBe(0);
  expect((await quote(id)).deposit_paid.display).toBe("25.00");
  expect(account.all("SELECT title FROM tasks")).toEqual([
    { title: "Give USD 25.00 back, or settle it with Ada Tessier" },
  ]);
});

test("a quote that was paid in time is accepted, even if the payment is reported after its last day", async () => {
  const { service, quoted, quote, link, page, stripe } = await cardShop();
  const { id } = await quoted({ deposit_percent: "25" });
  await page(`${await link("quotes", id)}/accept`, { name: "Ada" });
  stripe.pay();
  // The payment is made before this jump and found after it. What decides is when the customer
  // paid, not when the program heard of it.
  service.setTime("2027-03-17T09:00:00Z");
  await service.service.tick();
  expect(await quote(id)).toMatchObject({ status: "accepted", deposit_paid: { minor: 2500 } });
});

test("without Stripe, no quote is accepted unpaid, and Stripe is disconnected only after its open pages have ended", async () => {
  const { call, quoted, quote, link, page, stripe } = await cardShop();
  const { id } = await quoted({ deposit_percent: "25" });
  const path = await link("quotes", id);
  await page(`${path}/accept`, { name: "Ada" });
  stripe.loseAnswersTo("/");
  // While Stripe doesn't answer, the open page can't be ended for certain. Disconnecting then
  // fails with 502 and keeps the key, since without it a payment on that page would go unnoticed.
  expect((await call("POST", "/stripe-connect/disconnect")).status).toBe(502);
  expect((await call("GET", "/stripe-connect")).body.connected).toBe(true);
  stripe.loseAnswersTo();
  expect((await call("POST", "/stripe-connect/disconnect")).status).toBe(200);
  expect(stripe.sessions[0]?.status).toBe("expired");
  const { text } = await page(path);
  expect(text).toContain("with a deposit of USD 25.00, which can't be paid by card");
  expect(text).not.toContain('<button class="main">Accept');
  // Hiding the button isn't enough, as a page loaded earlier can still send the form. The route
  // itself has to refuse, or the quote would be accepted without its deposit.
  expect((await page(`${path}/accept`, { name: "Ada" })).status).toBe(409);
  expect((await quote(id)).status).toBe("open");
});

test("a quote asks only for a deposit that a card can be charged", async () => {
  const { call, quoted } = await cardShop();
  // The Kuwaiti dinar has three decimals, but Stripe takes card amounts in it only with a last
  // digit of 0. So 12.345 can't be charged, while 12.340 can.
  const odd = await quoted({ currency: "KWD", deposit_amount: "12.345" });
  expect(odd).toBeUndefined();
  expect(await quoted({ currency: "KWD", deposit_amount: "12.340" })).toMatchObject({
    status: "open",
  });
  // Both quotes were created. The first one just couldn't be opened for the customer, which is why
  // the helper gave back nothing for it.
  expect((await call("GET", "/quotes")).body.total).toBe(2);
});

test("refunds that Stripe refuses can be entered by hand, and count once if Stripe reports them later", async () => {
  const { service, account, call, issued, invoice, ledger, link, page, pay, stripe } =
    await cardShop();
  const { id } = await issued();
  const path = await link("invoices", id);
  await page(`${path}/pay`, {});
  stripe.pay();
  await page(`${path}?back`);
  stripe.dispute();
  // The dispute is seen again on later ticks, over more than three days. It must lead to one task
  // and not to a new one each time.
  for (let times = 0; times < 3; times++) {
    service.setTime(26 * HOUR_MS);
    await service.service.tick();
  }
  expect(account.all("SELECT title, description FROM tasks")).toEqual([
    {
      title: "Answer the dispute of USD 100.00 with Ada Tessier in Stripe",
      description: expect.stringContaining(
        "on invoice INV-0001. Answer it in Stripe by Mar 8, 2027.",
      ),
    },
  ]);
  const [payment] = (await ledger(id)).payments;
  const refund = (body: object) => call("POST", `/invoice-payments/${payment?.id}/refund`, body);
  expect((await refund({ request_id: "a" })).body.error).toBe("STRIPE_REFUSED");
  // Stripe has refused the refund, so the user notes that the money went back another way. Without
  // an amount this covers the whole 100.00, and the next attempt finds nothing left and gets 409.
  await refund({ request_id: "b", by_hand: "Chargeback" });
  expect((await refund({ request_id: "c", by_hand: "Chargeback" })).status).toBe(409);
  expect((await invoice(id)).balance.minor).toBe(10000);

  // Stripe now reports 40.00 of the money that was already entered by hand. It takes the place of
  // that part: 6000 by hand and 4000 at Stripe are still 10000, so the balance doesn't move.
  stripe.refund(4000);
  service.setTime(2 * HOUR_MS);
  await service.service.tick();
  const { payments } = await ledger(id);
  const counted = payments.filter((payment) => !payment.reversed && payment.method === "refund");
  // Without a compare function, `sort` compares the pairs as text. Capital letters come before
  // small ones, so "Chargeback" comes first whatever the order in the ledger.
  expect(counted.map(({ reference, amount }) => [reference, amount.minor]).sort()).toEqual([
    ["Chargeback", -6000],
    ["re_1", -4000],
  ]);
  expect((await invoice(id)).balance.minor).toBe(10000);

  // The customer has paid in another way since, so the refund that Stripe reports isn't deducted again.
  await pay(id, "100");
  await service.service.tick();
  // The remaining 6000 replaces the rest of the entry made by hand. Deducting it again would
  // reopen an invoice that the customer has paid anew by another way.
  stripe.refund(6000);
  service.setTime(2 * HOUR_MS);
  await service.service.tick();
  expect((await invoice(id)).status).toBe("paid");
  expect(account.all("SELECT name FROM events WHERE name = 'invoice.paid'")).toEqual([]);
});

test("the home screen shows a key that no longer works, until Stripe is connected again", async () => {
  const shop = await cardShop();
  const { service, account, call, page } = shop;
  const look = async () => {
    service.setTime(2 * HOUR_MS);
    await service.service.tick();
    return (await call<DashboardFigures>("GET", "/dashboard-figures?zone=UTC")).body.stopped;
  };
  expect(await look()).toEqual([]);
  // A single zero byte can't be decrypted to a key, so the next look at Stripe fails as it would
  // with a key that is unusable. The notice disappears once a new key has been confirmed.
  account.write((tx) => tx.run("UPDATE stripe_accounts SET secret_key = x'00'"));
  expect(await look()).toMatchObject([
    { what: "Customers can't pay by card", section: "invoicing" },
  ]);
  const { body } = await call<{ url: string }>("POST", "/stripe-connect/start");
  await page(new URL(body.url).pathname, { key: "sk_test_other" });
  await confirmConnection(shop, { what: "Connect Stripe" });
  expect(await look()).toEqual([]);
});

test("a refund without an answer before Stripe was disconnected can be entered by hand, and counts once", async () => {
  const shop = await cardShop();
  const { service, call, issued, invoice, ledger, link, page, stripe } = shop;
  const { id } = await issued();
  const path = await link("invoices", id);
  await page(`${path}/pay`, {});
  stripe.pay();
  await page(`${path}?back`);
  const [payment] = (await ledger(id)).payments;
  const refund = (body: object) => call("POST", `/invoice-payments/${payment?.id}/refund`, body);
  stripe.loseAnswersTo("refunds");
  await refund({ request_id: "a" });
  // As long as Stripe may still report the refund, an entry by hand is refused. After
  // disconnecting, no answer can come, so the user may settle it by hand.
  expect((await refund({ request_id: "b", by_hand: "In cash" })).status).toBe(409);
  await call("POST", "/stripe-connect/disconnect");
  expect((await refund({ request_id: "c", by_hand: "In cash" })).status).toBe(200);
  expect((await invoice(id)).balance.minor).toBe(10000);

  stripe.loseAnswersTo();
  const { body } = await call<{ url: string }>("POST", "/stripe-connect/start");
  await page(new URL(body.url).pathname, { key: "sk_test_secret" });
  await confirmConnection(shop, { what: "Connect Stripe" });
  service.setTime(60_000);
  await service.service.tick();
  const { payments } = await ledger(id);
  // `arrayContaining` would accept further entries too. The balance below is what shows that the
  // refund counts once: counted twice, it would go beyond the 10000 that were billed.
  expect(payments.filter(({ reversed }) => !reversed).map(({ reference }) => reference)).toEqual(
    expect.arrayContaining(["re_1", "cs_test_1"]),
  );
  expect(stripe.refunds).toHaveLength(1);
  expect((await invoice(id)).balance.minor).toBe(10000);
});

test("refunds at Stripe and by hand add up in any order, even if replies are lost", async () => {
  const shop = await cardShop();
  const { service, call, issued, invoice, ledger, link, page, stripe } = shop;
  // A fixed seed gives the same steps on each run, so a failure can be repeated.
  const { upTo, pick } = seededRandom(11);
  const connect = async () => {
    const { body } = await call<{ url: string }>("POST", "/stripe-connect/start");
    await page(new URL(body.url).pathname, { key: "sk_test_secret" });
    await confirmConnection(shop, { what: "Connect Stripe" });
  };
  const listen = async () => {
    service.setTime(2 * HOUR_MS);
    await service.service.tick();
  };

  const often = ["by card", "by hand", "by hand while away"];
  for (let n = 0; n < 4; n++) {
    const { id } = await issued({ lines: [line({ unit_price: "300" })] });
    const path = await link("invoices", id);
    await page(`${path}/pay`, {});
    stripe.pay();
    await page(`${path}?back`);
    const payment = (await ledger(id)).payments[0]?.id;
    const giveBack = async (minor: number, by_hand?: string) => {
      // The route takes a decimal amount, so 1234 becomes "12.34". A fresh `request_id` makes each
      // call a refund of its own and not a repeat of an earlier one.
      const body = { amount: (minor / 100).toFixed(2), request_id: crypto.randomUUID(), by_hand };
      expect((await call("POST", `/invoice-payments/${payment}/refund`, body)).status).toBe(200);
    };
    const steps: string[] = [];
    let remaining = 30_000;
    for (let step = 0; step < 6 && remaining > 1; step++) {
      // A step takes at least 1 and up to about half of what remains, so several refunds of
      // different sizes fit into one payment. The loop stops when 1 is left, as that can't be
      // halved.
      const minor = 1 + upTo(remaining / 2);
      // The ordinary ways are listed twice, so each comes up in 2 of 8 draws, and the two with a
      // lost reply in 1 of 8 each.
      const what = pick([...often, ...often, "unanswered", "given up"]);
      steps.push(`${what} ${minor}`);
      // "given up" is the hardest case: the refund is made at Stripe without a reply, and after
      // disconnecting the same amount is entered by hand. Once connected again, Stripe reports it,
      // yet `remaining` goes down by `minor` just once.
      const isAway = what === "by hand while away" || what === "given up";
      if (what === "unanswered" || what === "given up") {
        stripe.loseAnswersTo("refunds");
        await giveBack(minor);
      }
      if (what === "by card") await giveBack(minor);
      if (isAway) await call("POST", "/stripe-connect/disconnect");
      if (isAway || what === "by hand") await giveBack(minor, "In cash");
      stripe.loseAnswersTo();
      if (isAway) await connect();
      await listen();
      remaining -= minor;
      // `steps` stands on both sides so that it never fails by itself, but a wrong amount is
      // printed together with the steps that led to it.
      expect([(await invoice(id)).amount_paid.minor, steps]).toEqual([remaining, steps]);
    }
    expect((await ledger(id)).payments.at(-1)?.left?.minor).toBe(remaining);
  }
});

test("the page of a void invoice that couldn't be ended is ended once Stripe is reached again", async () => {
  const { service, account, call, issued, link, page, stripe } = await cardShop();
  const { id } = await issued();
  await page(`${await link("invoices", id)}/pay`, {});
  // Ten hours pass with the page still open. The attempt to end it after voiding must not depend
  // on the page being new.
  service.setTime(10 * HOUR_MS);
  await service.service.tick();
  stripe.loseAnswersTo("expire");
  await call("DELETE", `/invoices/${id}`);
  // This tick tries to end the page and gets no answer. The attempt has to stay pending, so that
  // the tick a minute later, with Stripe back, can finish it.
  await service.service.tick();
  stripe.loseAnswersTo();
  service.setTime(60_000);
  await service.service.tick();
  expect(account.get("SELECT state FROM card_checkouts")).toEqual({ state: "over" });
});

test("refunds made at Stripe while it was disconnected are found when it is connected again", async () => {
  const shop = await cardShop();
  const { service, call, page, issued, invoice, link, stripe } = shop;
  const { id } = await issued();
  const path = await link("invoices", id);
  await page(`${path}/pay`, {});
  stripe.pay();
  await page(`${path}?back`);
  await call("POST", "/stripe-connect/disconnect");
  stripe.refund(3000);
  // A week goes by without a connection, so the search after reconnecting has to reach back to the
  // time before it. Otherwise the 3000 refunded meanwhile would be missing from the balance.
  await service.passDays(7);
  const { body } = await call<{ url: string }>("POST", "/stripe-connect/start");
  await page(new URL(body.url).pathname, { key: "sk_test_secret" });
  await confirmConnection(shop, { what: "Connect Stripe" });
  service.setTime(60_000);
  await service.service.tick();
  expect((await invoice(id)).balance.minor).toBe(3000);
});

test("after a change to another Stripe account, payment goes on there, and a void invoice takes no money", async () => {
  const { service, call, page, issued, link, stripe, ...shop } = await cardShop();
  const [one, other] = [await issued(), await issued()];
  const paths = [await link("invoices", one.id), await link("invoices", other.id)];
  for (const path of paths) await page(`${path}/pay`, {});
  await call("DELETE", `/invoices/${other.id}`);
  await service.service.tick();
  expect(stripe.sessions.map(({ status }) => status)).toEqual(["open", "expired"]);

  // The old key was revoked, so the page couldn't be ended.
  shop.account.write((tx) => tx.run("UPDATE stripe_accounts SET secret_key = x'00'"));
  const { body } = await call<{ url: string }>("POST", "/stripe-connect/start");
  await page(new URL(body.url).pathname, { key: "sk_test_other" });
  await confirmConnection({ call }, { what: "Connect Stripe" });
  const { headers } = await page(`${paths[0]}/pay`, {});
  // The first page belongs to the old account, so its address can't be used again. Pages 1 and 2
  // were opened before the change, so the new one is number 3.
  expect(headers.get("refresh")).toBe("0;url=https://checkout.stripe.test/3");
});

test("a card payment made while the program was closed counts from its day, and the customer gets no reminder", async () => {
  const { url, mails } = await mailSink();
  const env = { HALVERY_SMTP_URL: url, HALVERY_MAIL_FROM: "post@hub.test" };
  const { service, account, call, issued, ledger, link, page, stripe } = await cardShop(
    undefined,
    env,
  );
  const { id } = await issued({ due_date: "2027-03-02" });
  // No mail was sent for this invoice, so it is marked as sent directly in the table. The
  // reminders below are about invoices that the customer has received.
  account.write((tx) => tx.run("UPDATE invoices SET sent_at = ?", tx.now));
  await call("PUT", "/invoice-settings/reminders", { enabled: true, days: [3], before: [] });
  await page(`${await link("invoices", id)}/pay`, {});
  stripe.pay();
  service.setTime("2027-03-08T10:00:00Z");
  // The order of the two jobs must not matter.
  account.write((tx) =>
    tx.run("UPDATE jobs SET due_at = '2027-03-09' WHERE kind = 'billing.cards'"),
  );
  await service.service.tick();
  // The payment is found on 8 March but was made on 1 March, before the due date. It has to count
  // from that earlier day.
  expect((await ledger(id)).payments).toMatchObject([{ received_at: "2027-03-01" }]);
  service.setTime(60_000);
  await service.service.tick();
  expect((await mails()).map(({ subject }) => subject)).toEqual([
    expect.stringContaining("Receipt"),
  ]);
});

test("while Stripe can't be reached, customers are reminded unless they may have paid there", async () => {
  const { url, mails } = await mailSink();
  const env: Record<string, string> = { HALVERY_SMTP_URL: url, HALVERY_MAIL_FROM: "post@hub.test" };
  const { service, account, call, issued, link, page, stripe } = await cardShop(undefined, env);
  const ids = [await issued(), await issued()].map(({ id }) => id);
  const [gaveUp = "", hasPaid = ""] = await Promise.all(ids.map((id) => link("invoices", id)));
  account.write((tx) => tx.run("UPDATE invoices SET sent_at = ?", tx.now));
  await call("PUT", "/invoice-settings/reminders", { enabled: true, days: [3, 10], before: [] });
  service.setTime("2027-03-17T09:00:00Z");
  await page(`${gaveUp}/pay`, {});
  await page(`${hasPaid}/pay`, {});
  stripe.pay();
  // Stripe replaces the placeholder with the session's id when it sends the customer back after
  // paying. `?paid=` thus suggests a payment, while `?back` comes from somebody who left the page.
  expect(stripe.sessions.map(({ success_url }) => success_url)).toEqual([
    `http://localhost${gaveUp}?paid={CHECKOUT_SESSION_ID}`,
    `http://localhost${hasPaid}?paid={CHECKOUT_SESSION_ID}`,
  ]);
  // Stripe can no longer be reached.
  env.STRIPE_API_URL = "http://127.0.0.1:1";
  await page(`${gaveUp}?back`);
  await page(`${hasPaid}?paid=cs_test_2`);
  service.setTime("2027-03-18T08:00:00Z");
  await service.service.tick();
  // The pages are 23 hours old at this point and may still be paid, so neither customer is
  // reminded. A day later the one who merely went back gets a reminder, and the other, who may
  // have paid, doesn't.
  expect(await mails()).toEqual([]);
  await service.passDays(1);
  expect(await mails()).toMatchObject([{ subject: expect.stringContaining("INV-0001") }]);
  await service.passDays(10);
  expect(await mails()).toHaveLength(2);
  expect((await page(gaveUp)).text).toContain("Pay USD 100.00");
  // After more than ten days without an answer from Stripe, this customer still isn't asked to pay
  // again. The other one can pay as before.
  expect((await page(hasPaid)).text).toContain("Your payment is being checked.");
});

test("Stripe's messages count only with its signature", async () => {
  const shop = await cardShop("https://crm.shop.example");
  const { account, issued, invoice, link, page, stripe, service } = shop;
  const { id } = await issued();
  await page(`${await link("invoices", id)}/pay`, {});
  stripe.pay();
  const path = new URL(stripe.webhooks[0] ?? "").pathname;
  // The message names the session but holds no amount or status. The 10000 counted at the end must
  // therefore come from Stripe itself and not from what was posted.
  const event = JSON.stringify({
    id: "evt_1",
    object: "event",
    type: "checkout.session.completed",
    created: 1,
    data: { object: { object: "checkout.session", id: "cs_test_1" } },
  });
  const send = async (body: string, key: string, seconds = 0, to = path) => {
    // The time comes from the account's clock, which the tests set, and not from the computer's.
    // `seconds` moves it into the past, to build a message that is correctly signed but too old.
    const time = Math.floor(account.now().getTime() / 1000) - seconds;
    // Stripe signs the time and the body joined by a dot, so neither can be changed without the
    // secret. The hash has to be made of exactly the text that is sent.
    const proof = createHmac("sha256", key).update(`${time}.${body}`).digest("hex");
    const headers = {
      "stripe-signature": `t=${time},v1=${proof}`,
      "content-type": "application/json",
    };
    const request = new Request(`http://localhost${to}`, { method: "POST", body, headers });
    return (await service.service.fetch(request)).status;
  };
  expect(await send(event, "whsec_guessed")).toBe(403);
  expect(await send(event, WEBHOOK_SECRET, 3600)).toBe(403);
  expect(await send(event, WEBHOOK_SECRET, 0, `${path}x`)).toBe(404);
  // This message carries a valid signature, so it is its length alone that gets it refused. After
  // four refused messages the invoice is still unpaid.
  expect(await send("x".repeat(200_000), WEBHOOK_SECRET)).toBe(413);
  expect((await invoice(id)).status).toBe("issued");
  expect(await send(event, WEBHOOK_SECRET)).toBe(200);
  // Stripe may deliver the same message more than once. The repeat is answered with 200 as well,
  // but the amount stays at 10000 and doesn't double.
  expect(await send(event, WEBHOOK_SECRET)).toBe(200);
  expect((await invoice(id)).amount_paid.minor).toBe(10000);
});
