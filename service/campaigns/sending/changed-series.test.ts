import { expect, test } from "vitest";
import type { CampaignReply } from "../../../domain/api/campaigns/campaigns.ts";
import type { RecipientPage } from "../../../domain/api/campaigns/recipients.ts";
import { HOUR_MS } from "../../../domain/durations.ts";
import { createContact } from "../../contacts/contacts.ts";
import { findOrCreateTag, linkTag } from "../../tags/tags.ts";
import { addContacts } from "../audience/add-contacts.ts";
import { campaignAccount, email } from "../testing.ts";

const step = (subject: string, hours = 24) => ({
  delay_seconds: hours * 3_600,
  content_json: email(subject, `<p>${subject}</p>`),
});

async function series(subjects: string[], fields: object = {}) {
  const shop = await campaignAccount();
  const steps = subjects.map((subject) => step(subject));
  return {
    ...shop,
    start: () => shop.sending({ send_mode: "drip", steps, ...fields }),
    /** Returns the subjects that somebody got, by the first part of their address. */
    got: (name: string) =>
      shop.resend.mails
        .filter(({ to }) => to[0]?.startsWith(`${name}@`))
        .map(({ subject }) => subject),
  };
}

test("in a stopped series, only a failed message can be sent again", async () => {
  const shop = await series(["One", "Two"], { enrolment_mode: "ongoing" });
  const { call, account, pass, got } = shop;
  shop.addContacts(2);
  account.write((tx) =>
    tx.run("UPDATE contacts SET email = 'bad@x.example' WHERE email = 'p1@x.example'"),
  );
  const id = await shop.start();
  await pass(4);
  await call("POST", `/campaigns/${id}/stop`);
  account.write((tx) =>
    tx.run("UPDATE contacts SET email = 'good@x.example' WHERE email = 'bad@x.example'"),
  );
  const path = `/campaigns/${id}/recipients`;
  const { recipients } = (await call<RecipientPage>("GET", `${path}?status=failed`)).body;
  await call("POST", `${path}/${recipients[0]?.id}/retry`);
  await call("POST", `/campaigns/${id}/pause`);
  await call("POST", `/campaigns/${id}/resume`);
  await pass(50, HOUR_MS);
  expect([got("good"), got("p2")]).toEqual([["One"], ["One"]]);
  expect((await shop.read(id)).status).toBe("sent");
});

test("a new first step is only sent to new recipients", async () => {
  const shop = await series(["One", "Two"], { enrolment_mode: "ongoing" });
  const { call, account, pass, got } = shop;
  const join = (name: string) =>
    account.write((tx) => createContact(tx, { first_name: name, email: `${name}@x.example` }));
  join("done");
  const id = await shop.start();
  await pass(30, HOUR_MS);
  join("midway");
  await pass(2, HOUR_MS);
  await call("POST", `/campaigns/${id}/pause`);
  // The editor adds a step at the end, and the user moves it up.
  const { steps } = await shop.read(id);
  await call("PATCH", `/campaigns/${id}`, { steps: [...steps, step("Welcome")] });
  const [one, two, welcome] = (await shop.read(id)).steps;
  await call("PATCH", `/campaigns/${id}`, { steps: [welcome, one, two] });
  await call("POST", `/campaigns/${id}/resume`);
  join("new");
  await pass(60, HOUR_MS);
  expect(["done", "midway", "new"].map(got)).toEqual([
    ["One", "Two"],
    ["One", "Two"],
    ["Welcome", "One", "Two"],
  ]);
});

test("recipients outside a new audience get no later steps, but those who only lost a tag do", async () => {
  const tagged = (value: string) => ({ any: [{ type: "tag", value }] });
  const shop = await series(["One", "Two"], { audience_filter: tagged("lead") });
  const { call, account, pass, got } = shop;
  const ids = account.write((tx) =>
    ["stays", "leaves", "untagged"].map((name) => {
      const { id } = createContact(tx, { first_name: name, email: `${name}@x.example` });
      linkTag(tx, "contacts", [id], findOrCreateTag(tx, "lead").id, "applied");
      if (name === "stays") linkTag(tx, "contacts", [id], findOrCreateTag(tx, "vip").id, "applied");
      return id;
    }),
  );
  const id = await shop.start();
  await pass(4);
  account.write((tx) => tx.run("DELETE FROM contact_tags WHERE contact_id = ?", ids[2]));
  await call("POST", `/campaigns/${id}/pause`);
  const choose = (audience_filter: object) =>
    call("PATCH", `/campaigns/${id}`, { audience_filter });
  await choose({ any: [...tagged("lead").any, ...tagged("vip").any] });
  await choose(tagged("vip"));
  await call("POST", `/campaigns/${id}/resume`);
  await pass(30, HOUR_MS);
  expect(["stays", "leaves", "untagged"].map(got)).toEqual([
    ["One", "Two"],
    ["One"],
    ["One", "Two"],
  ]);
});

test("if a campaign is stopped or gets another audience while recipients are added, they get nothing", async () => {
  const shop = await campaignAccount();
  const { call, account, on, resend } = shop;
  shop.addContacts(2_000);
  const waiting = () =>
    account.get("SELECT count(*) AS count FROM campaign_recipients WHERE due_at IS NOT NULL");
  const stopped = await shop.sending();
  const joining = on.service.tick();
  expect((await call("POST", `/campaigns/${stopped}/stop`)).status).toBe(200);
  await joining;
  expect(waiting()).toEqual({ count: 0 });

  const changed = await shop.sending();
  const joiningAgain = on.service.tick();
  await call("POST", `/campaigns/${changed}/pause`);
  const [last] = account.all<{ id: string }>("SELECT id FROM contacts ORDER BY rowid DESC");
  const audience_filter = { all: [], include_contacts: [last?.id] };
  await call("PATCH", `/campaigns/${changed}`, { audience_filter });
  await joiningAgain;
  await call("POST", `/campaigns/${changed}/resume`);
  await shop.pass(5);
  expect(resend.mails.map(({ to }) => to[0])).toEqual(["p2000@x.example"]);
});

test("deleting a duplicate contact doesn't end the series for the person", async () => {
  const shop = await series(["One", "Two"]);
  const { account, pass, got } = shop;
  shop.addContacts(1);
  account.write((tx) => createContact(tx, { first_name: "Again", email: "P1@x.example" }));
  await shop.start();
  await pass(4);
  account.write((tx) =>
    tx.run("UPDATE contacts SET deleted_at = ? WHERE first_name = 'P1'", tx.now),
  );
  await pass(30, HOUR_MS);
  expect([...got("p1"), ...got("P1")]).toEqual(["One", "Two"]);
});

test("a copy takes over the rules, but not contacts added by workflows, and one for non-openers is sent once", async () => {
  const shop = await series(["One"], {});
  const { call, account, pass } = shop;
  shop.addContacts(3);
  const all = { all: [{ type: "tag", value: "news" }] };
  const id = await shop.sending({ enrolment_mode: "ongoing", audience_filter: all });
  const people = account.all<{ id: string }>("SELECT id FROM contacts");
  account.write((tx) =>
    addContacts(
      tx,
      id,
      people.map((one) => one.id),
    ),
  );
  await pass(4);
  account.write((tx) => {
    tx.run("UPDATE campaigns SET is_tracked = 1");
    tx.run(
      "UPDATE campaign_recipients SET replied_at = ? WHERE contact_id = ?",
      tx.now,
      people[0]?.id,
    );
  });
  const copy = async (body: object) =>
    (await call<CampaignReply>("POST", `/campaigns/${id}/duplicate`, body)).body.campaign;
  const ofRules = { enrolment_mode: "ongoing", audience_filter: all };
  expect(await copy({})).toMatchObject(ofRules);
  await call("POST", `/campaigns/${id}/stop`);
  expect((await shop.read(id)).enrolment_mode).toBe("once");
  expect(await copy({})).toMatchObject(ofRules);
  const again = await copy({ audience: "non_openers" });
  expect(again.enrolment_mode).toBe("once");
  const reach = { filter: again.audience_filter, channel: "email" };
  expect((await call("POST", "/campaigns/preview-audience", reach)).body.count).toBe(2);
});
