/** Workflows for contacts that were tagged together in the list. */
import { expect, test } from "vitest";
import type { UndoneReply } from "../../domain/api/import.ts";
import type { ConsequencesReply } from "../../domain/api/records.ts";
import type { StartableWorkflow } from "../../domain/api/workflows.ts";
import { HOUR_MS } from "../../domain/durations.ts";
import { campaignAccount, email } from "../campaigns/testing.ts";
import { createContact } from "../contacts/contacts.ts";
import { withoutEvents } from "../core/store/acting.ts";
import { findOrCreateTag, linkTag } from "../tags/tags.ts";
import { step, textingShop, workflowsOf } from "./testing.ts";

async function shopAfterFair() {
  const shop = await textingShop();
  const { client, workflows } = shop;
  const { ids, fair, vip } = client.account.write((tx) => ({
    ids: ["Ada", "Bo", "Cy", "Di", "Ed"].map(
      (first_name, i) => createContact(tx, { first_name, phone: `+1800555010${i}` }).id,
    ),
    fair: findOrCreateTag(tx, "Fair").id,
    vip: findOrCreateTag(tx, "VIP").id,
  }));
  await workflows.settle(2);
  const withTag = (value: string) => ({
    trigger_event: "tag.applied",
    condition: { all: [{ field: "trigger.payload.tag_name", op: "equals" as const, value }] },
  });
  const followUp = await workflows.create({
    name: "Follow-up",
    ...withTag("Fair"),
    steps: [
      step("send_sms", { body: "Nice to meet you" }),
      step("delay", { delay_seconds: 5 * 86_400 }),
      step("send_sms", { body: "Any questions?" }),
    ],
  });
  await workflows.create({ ...withTag("Other"), steps: [step("send_sms", { body: "No" })] });
  const batch_id = crypto.randomUUID();
  const path = `/batches/${batch_id}`;
  return {
    ...shop,
    ids,
    fair,
    followUp: followUp.id,
    async tag(...contact_ids: string[]) {
      // Somebody with two new tags counts once.
      for (const tag of [vip, fair]) {
        await client.call("POST", `/tags/${tag}/bulk-add`, { contact_ids, batch_id });
      }
      await workflows.settle(3);
    },
    startable: async () =>
      (await client.call<{ workflows: StartableWorkflow[] }>("GET", `${path}/workflows`)).body
        .workflows,
    start: () => client.call("POST", `${path}/workflows`, { workflow_id: followUp.id }),
    warnings: async () =>
      (await client.call<ConsequencesReply>("GET", `${path}/consequences`)).body.consequences,
    async undo() {
      for (let more = true; more; ) {
        more = (await client.call<UndoneReply>("POST", `${path}/undo`)).body.more;
      }
    },
  };
}

test("a workflow starts for several tagged contacts only if the user says so, and once for each", async () => {
  const { client, ids, fair, followUp, tag, startable, start, textsUntil } = await shopAfterFair();
  const [ada = ""] = ids;
  client.account.write((tx) => linkTag(withoutEvents(tx), "contacts", [ada], fair, "applied"));
  await tag(...ids);
  expect(await textsUntil(1)).toEqual([]);
  expect(await startable()).toEqual([{ id: followUp, name: "Follow-up", contacts: 4 }]);
  // The second request is the same one, after a lost reply.
  expect([(await start()).status, (await start()).status]).toEqual([201, 201]);
  expect(await startable()).toEqual([]);
  const texts = await textsUntil(8);
  expect(texts.filter((text) => text.includes("Nice"))).toHaveLength(4);
  expect(texts.filter((text) => text.includes("questions"))).toHaveLength(4);
});

test("undoing the tags ends the runs, and others get the places of their planned texts", async () => {
  const { client, workflows, ids, followUp, tag, start, ...shop } = await shopAfterFair();
  const { warnings, undo, textsUntil } = shop;
  await client.call("PUT", "/workflows/send-caps", { sms: 2 });
  await workflows.on("contact.created", step("send_sms", { body: "Thanks for asking" }));
  await tag(...ids);
  await start();
  await workflows.settle();
  await client.call("POST", "/contacts", { first_name: "Lead", phone: "+18005550109" });
  await workflows.settle();
  expect(await warnings()).toEqual([
    "The workflow “Follow-up” ends for 5 contacts who wait in it.",
  ]);
  await undo();
  const statuses = (await workflows.runs(followUp)).map(({ status }) => status);
  expect(statuses).toEqual(ids.map(() => "skipped"));
  expect(await textsUntil(10)).toEqual([
    "03-01 10:00 Nice to meet you",
    "03-01 10:00 Nice to meet you",
    "03-02 08:00 Thanks for asking",
  ]);
  expect(client.account.all("SELECT id FROM contact_tags WHERE deleted_at IS NULL")).toEqual([]);
});

test("undoing the tags also ends a series to which the workflow has added the contacts", async () => {
  const shop = await campaignAccount();
  const workflows = workflowsOf(shop, shop.on);
  const message = (subject: string, delay_seconds: number) => ({
    delay_seconds,
    content_json: email(subject, "<p>Hi</p>"),
  });
  const campaign_id = await shop.sending({
    send_mode: "drip",
    enrolment_mode: "ongoing",
    audience_filter: { any: [{ type: "tag", value: "Nobody" }] },
    steps: [message("One", 0), message("Two", 86_400)],
  });
  await shop.pass(3);
  const { id } = await workflows.on("tag.applied", step("add_to_campaign", { campaign_id }));
  const { contact_ids, tag } = shop.account.write((tx) => ({
    contact_ids: ["Ada", "Bo"].map(
      (name) => createContact(tx, { first_name: name, email: `${name}@x.example` }).id,
    ),
    tag: findOrCreateTag(tx, "Fair").id,
  }));
  const start = async () => {
    const batch_id = crypto.randomUUID();
    await shop.call("POST", `/tags/${tag}/bulk-add`, { contact_ids, batch_id });
    await shop.call("POST", `/batches/${batch_id}/workflows`, { workflow_id: id });
    await shop.pass(5);
    return batch_id;
  };
  const subjects = () => shop.resend.mails.map(({ subject }) => subject).toSorted();
  const batch = await start();
  await shop.call("POST", `/batches/${batch}/undo`);
  await shop.call("POST", `/batches/${batch}/undo`);
  await shop.pass(50, HOUR_MS);
  expect(subjects()).toEqual(["One", "One"]);
  // Once they have the tag for good, they get what is still missing.
  await start();
  expect(subjects()).toEqual(["One", "One", "Two", "Two"]);
});
