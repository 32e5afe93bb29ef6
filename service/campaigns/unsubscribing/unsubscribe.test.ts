import { expect, test } from "vitest";
import type { SuppressionsAdded } from "../../../domain/api/email.ts";
import { privateToken } from "../../core/guests/private-links.ts";
import { insert } from "../../core/store/account.ts";
import { noteRestored } from "../../core/store/restored.ts";
import { suppress } from "../../email/suppressions.ts";
import { isSuppressed } from "../../sending/do-not-contact.ts";
import { campaignAccount } from "../testing.ts";
import { addToOptOutLists } from "./migrate-opt-outs.ts";

type Shop = Awaited<ReturnType<typeof campaignAccount>>;

const ids = ({ account }: Shop) =>
  account.all<{ id: string }>("SELECT id FROM contacts ORDER BY rowid").map(({ id }) => id);

const change: Record<string, (shop: Shop, leave: () => Promise<unknown>) => unknown> = {
  "at once": () => {},
  "after they had subscribed again": async ({ call }, leave) => {
    await leave();
    await call("DELETE", "/email-suppressions/p1@x.example");
  },
  "after a STOP": ({ account }) =>
    account.write((tx) => tx.run("UPDATE campaign_recipients SET unsubscribed_at = ?", tx.now)),
  "after a merge": async (shop) => {
    const [gone, kept] = ids(shop);
    await shop.call("POST", "/contacts/merge", { keep_id: kept, merge_ids: [gone] });
  },
  "after a reset, if the contact was added again": ({ account }) =>
    account.write((tx) => {
      for (const table of ["campaign_recipients", "campaign_messages", "contacts"]) {
        tx.run(`DELETE FROM ${table}`);
      }
      for (const name of ["p1", "p2"]) {
        insert(tx, "contacts", { first_name: name, email: `${name}@x.example` });
      }
    }),
};

test.each(Object.keys(change))("the link in an email unsubscribes %s", async (when) => {
  const shop = await campaignAccount();
  shop.addContacts(2);
  const send = async () => {
    const id = await shop.campaign();
    await shop.call("POST", `/campaigns/${id}/send-now`);
    await shop.pass(4);
  };
  await send();
  const letter = shop.resend.mails.find(({ to }) => to[0] === "p1@x.example");
  const link = /<(https:[^>]+)>/.exec(letter?.headers?.["List-Unsubscribe"] ?? "")?.[1] ?? "";
  const leave = async () =>
    (await shop.on.service.fetch(new Request(link, { method: "POST" }))).text();
  await change[when]?.(shop, leave);
  expect(await leave()).toContain("You are unsubscribed");
  await send();
  const got = shop.resend.mails.slice(2).flatMap(({ to }) => to);
  expect(got).toEqual(when === "after a merge" ? [] : ["p2@x.example"]);
});

test("links in older emails, which contain only the recipient, still work after a merge", async () => {
  const shop = await campaignAccount();
  shop.addContacts(2);
  const id = await shop.campaign();
  await shop.call("POST", `/campaigns/${id}/send-now`);
  await shop.pass(4);
  const { service } = shop.on;
  const [gone = "", kept] = ids(shop);
  const row = shop.account.get<{ id: string }>(
    "SELECT id FROM campaign_recipients WHERE contact_id = ?",
    gone,
  );
  const token = privateToken(service, "unsubscribe", shop.account.id, row?.id ?? "");
  await shop.call("POST", "/contacts/merge", { keep_id: kept, merge_ids: [gone] });
  const link = `https://shop.halvery.example/unsubscribe/${token}`;
  const page = await service.fetch(new Request(link, { method: "POST" }));
  expect(await page.text()).toContain("no more newsletters and offers to p1@x.example");
  const { body } = await shop.call("POST", "/campaigns/preview-audience", {
    filter: { all: [{ type: "all_contacts" }] },
    channel: "email",
  });
  expect(body.count).toBe(0);
});

test("an unsubscribe email with a token of another computer unsubscribes its sender, also after an older copy was restored", async () => {
  const shop = await campaignAccount({ env: { HALVERY_TEST: "1" } });
  shop.account.write((tx) => insert(tx, "email_accounts", { email_address: "ada@shop.example" }));
  shop.addContacts(1);
  // The email had arrived before, but then an older copy of the account was restored that doesn't have it.
  const received_at = shop.on.service.now().toISOString();
  await shop.pass(1, 60_000);
  shop.account.write(noteRestored);
  const [owner] = shop.on.service.directory.all<{ email: string }>("SELECT email FROM identities");
  await shop.on.call("POST", "/test/inbound", {
    kind: "email",
    account: owner?.email,
    to: "ada@shop.example",
    from: "P1 <P1@x.example>",
    subject: `Unsubscribe ${"x".repeat(90)}`,
    text: "",
    received_at,
  });
  await shop.pass(2);
  const { body } = await shop.call("GET", "/email-suppressions");
  expect(body.suppressions).toMatchObject([{ email: "p1@x.example", source: "unsubscribed" }]);
});

test("who was put on the do-not-email list by wish gets no campaign at a new address either", async () => {
  const { call, addContacts, account, resend, sending, pass } = await campaignAccount();
  addContacts(8);
  const add = (people: number[], source?: string) =>
    call<SuppressionsAdded>("POST", "/email-suppressions", {
      emails: people.map((person) => `P${person}@x.example`),
      source,
    });
  account.write((tx) => {
    for (const person of [4, 5, 8]) suppress(tx, `p${person}@x.example`, "bounced");
  });
  expect((await add([1])).body.bounced_contact).toBeUndefined();
  const { body } = await call("GET", "/email-suppressions");
  expect(body.suppressions).toContainEqual(
    expect.objectContaining({ source: "manual", contact_name: "P1" }),
  );
  // These may be addresses that don't work any more.
  await add([2, 3]);
  // The page asks whether this person wants no more campaigns.
  expect((await add([4])).body.bounced_contact).toBe("P4");
  await add([8], "unsubscribed");
  await add([5, 6], "imported");
  account.write((tx) => tx.run("UPDATE contacts SET email = 'new-' || email"));
  await sending();
  await pass(8);
  expect(resend.mails.flatMap(({ to }) => to).sort()).toEqual(
    [2, 3, 4, 5, 7].map((person) => `new-p${person}@x.example`),
  );
  // They get campaigns again if the owner removes their present address from the list.
  expect((await call("DELETE", "/email-suppressions/new-p1@x.example")).status).toBe(200);
  expect(isSuppressed(account, "new-p1@x.example")).toBe(false);
});

test("the update unsubscribes the contacts whose wish was only noted by their address", async () => {
  const { call, addContacts, account, on } = await campaignAccount();
  addContacts(4);
  account.write((tx) => {
    suppress(tx, "p1@x.example", "imported");
    suppress(tx, "p2@x.example", "bounced");
    suppress(tx, "p2@x.example", "imported");
  });
  on.setTime(1_000);
  const emails = ["p3@x.example", "p4@x.example"];
  await call("POST", "/email-suppressions", { emails });
  account.write((tx) => tx.run("DELETE FROM schema_steps WHERE name = 'email:past-refusals'"));
  on.restart();
  const unsubscribed = on.service
    .account(account.id)
    .all(`SELECT email FROM contacts WHERE id IN (SELECT contact_id FROM campaign_unsubscribes)`);
  expect(unsubscribed).toEqual([{ email: "p1@x.example" }]);
});

test("opt-outs of imported contacts are added to the lists, each once", async () => {
  const { account, call } = await campaignAccount();
  account.write((tx) => {
    const contact_id = insert(tx, "contacts", {
      first_name: "Ada",
      email: "Ada@x.example",
      phone: "+14165550111",
    });
    for (const channel of ["email", "sms"])
      insert(tx, "campaign_unsubscribes", { contact_id, channel });
    for (let times = 0; times < 2; times++) addToOptOutLists(tx);
    tx.run("DELETE FROM contacts");
  });
  expect((await call("GET", "/email-suppressions")).body.suppressions).toMatchObject([
    { email: "ada@x.example" },
  ]);
  expect((await call("GET", "/sms-optouts")).body.optouts).toMatchObject([
    { phone_number: "+14165550111" },
  ]);
});
