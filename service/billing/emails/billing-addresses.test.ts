import { expect, test } from "vitest";
import type { EmailDefaults } from "../../../domain/api/billing/documents.ts";
import type { PaymentReply } from "../../../domain/api/billing/payments.ts";
import { mailSink } from "../../core/mail/testing.ts";
import { billingAccount } from "../testing.ts";

const OWN = "ada@tessier.test";
const DAUGHTER = "lily@tessier.test";

/** `refuses` is the beginning of a command that the mail server refuses. */
async function mailingShop(refuses?: string) {
  const { url, mails } = await mailSink(refuses, refuses && "550 no such person");
  const env: Record<string, string> = { HALVERY_SMTP_URL: url, HALVERY_MAIL_FROM: "post@hub.test" };
  const shop = await billingAccount({ env });
  const { call, contact, issued, pay } = shop;
  const store = (fields: object) => call("PATCH", `/contacts/${contact}`, fields);
  const storeBilling = (fields: object, customer: object = { contact_id: contact }) =>
    call("POST", "/billing-profiles", { ...customer, ...fields });
  return Object.assign(shop, {
    env,
    mails,
    store,
    storeBilling,
    /** Sends an invoice, and returns a function that says who gets the receipt of its next payment. */
    async sent(to?: string, fields: Record<string, unknown> = {}) {
      const { id } = await issued(fields);
      expect((await call("POST", `/invoices/${id}/send`, { to })).status).toBe(201);
      return async () => {
        const { payment } = (await pay(id, "1", { send_receipt: true })).body as PaymentReply;
        if (payment.receipt_error) return payment.receipt_error;
        return (await mails()).at(-1)?.to?.map(({ address }) => address);
      };
    },
  });
}

const NOBODY = expect.stringContaining("There is no e-mail address of Ada Tessier.");

test("an address that was removed from its contact gets nothing more, but a daughter's typed one does", async () => {
  const { sent, store, storeBilling } = await mailingShop();
  const toOwn = await sent();
  const toBoth = await sent(`${DAUGHTER}, ${OWN}`);
  expect([await toOwn(), await toBoth()]).toEqual([[OWN], [OWN]]);
  await store({ email: null });
  const toDaughter = await sent(DAUGHTER);
  expect(await toOwn()).toEqual(NOBODY);
  expect([await toBoth(), await toDaughter()]).toEqual([[DAUGHTER], [DAUGHTER]]);

  // The typed address becomes that of the customer, until it is removed, too.
  await storeBilling({ billing_email: DAUGHTER });
  const toStored = await sent();
  expect([await toOwn(), await toStored()]).toEqual([[DAUGHTER], [DAUGHTER]]);
  await storeBilling({ billing_email: null });
  for (const receiver of [toOwn, toBoth, toDaughter, toStored]) {
    expect(await receiver()).toEqual(NOBODY);
  }
});

test("a parent's address gets all that follows if the user wants that, until it is removed again", async () => {
  const { call, issued, pay, mails, storeBilling } = await mailingShop("RCPT TO:<typo@");
  const { id } = await issued();
  const defaults = async () =>
    (await call<EmailDefaults>("GET", `/invoices/${id}/email-defaults`)).body.stored_addresses;
  const send = async (to: string, is_billing_email?: true) =>
    (await call("POST", `/invoices/${id}/send`, { to, is_billing_email })).status;
  const receipts = async () => {
    await pay(id, "1", { send_receipt: true });
    return (await mails()).at(-1)?.to?.[0]?.address;
  };
  expect([await send("mother@b.test"), await defaults()]).toEqual([201, [OWN]]);
  expect(await receipts()).toBe(OWN);
  expect(await send("mother@b.test, father@b.test", true)).toBe(400);
  expect(await send("typo@b.test", true)).toBe(502);
  expect(await defaults()).toEqual([OWN]);
  expect([await send("mother@b.test", true), await defaults()]).toEqual([
    201,
    ["mother@b.test", OWN],
  ]);
  expect(await receipts()).toBe("mother@b.test");
  await storeBilling({ billing_email: null });
  expect(await receipts()).toBe(OWN);
});

test("companies without an address still get all at the typed one, unless its person has none any more", async () => {
  const { call, sent, store } = await mailingShop();
  const created = await call<{ company: { id: string } }>("POST", "/companies", {
    name: "Northwind",
  });
  const customer = { contact_id: null, company_id: created.body.company.id };
  const [toPerson, toOffice] = [await sent(OWN, customer), await sent("office@b.test", customer)];
  await store({ email: "ada@home.test" });
  expect([await toPerson(), await toOffice()]).toEqual([[OWN], ["office@b.test"]]);
  await store({ email: null });
  expect(await toPerson()).toContain("There is no e-mail address of Northwind.");
  expect(await toOffice()).toEqual(["office@b.test"]);
});

test("what still waits for the mail server isn't sent to a removed address, and the owner gets a task", async () => {
  const { service, account, call, env, mails, issued, store } = await mailingShop();
  const url = env.HALVERY_SMTP_URL as string;
  const { id } = await issued();
  env.HALVERY_SMTP_URL = "smtp://127.0.0.1:1";
  await call("PUT", `/invoices/${id}/recurring`, {
    frequency: "monthly",
    next_run_date: "2027-03-01",
    end_date: null,
    auto_send: true,
  });
  await service.service.tick();
  await store({ email: null });
  env.HALVERY_SMTP_URL = url;
  await service.passDays(40);
  expect(await mails()).toEqual([]);
  expect(account.all("SELECT title FROM tasks")).toEqual([
    { title: "Send invoice INV-0002 to Ada Tessier" },
    { title: "Send invoice INV-0003 to Ada Tessier" },
  ]);
});
