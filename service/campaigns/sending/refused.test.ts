import { expect, test } from "vitest";
import type { CampaignReply } from "../../../domain/api/campaigns/campaigns.ts";
import { changeSettings } from "../../billing/settings.ts";
import { campaignAccount, email } from "../testing.ts";

type Shop = Awaited<ReturnType<typeof campaignAccount>>;

const drip = (...contents: object[]) => ({
  send_mode: "drip",
  steps: contents.map((content_json) => ({ delay_seconds: 0, content_json })),
});
const fine = email("Hi", "<p>Hello</p>");

test.each<[what: string, words: string, fields: object, before?: (shop: Shop) => unknown]>([
  ["no audience", "Choose who gets this campaign", { audience_filter: null }],
  [
    "an audience of nobody",
    "reaches nobody",
    { audience_filter: { any: [{ type: "tag", value: "x" }] } },
  ],
  ["an empty message", "is blank", { content: { subject: "Hi" } }],
  ["no subject", "has no subject yet", { content: email(" ", "<p>Hello</p>") }],
  ["a series without steps", "Write the first step", { send_mode: "drip" }],
  ["a blank step", "Step 2 is blank", drip(fine, { subject: "Hi", body: "" })],
  ["a text without a number", "number", { channel: "sms", content: { body: "Hi" } }],
  [
    "no postal address",
    "Add your address under Settings → Business details",
    {},
    ({ account }) => account.write((tx) => changeSettings(tx, { business_address: null })),
  ],
  [
    "an unverified domain",
    "shop.example isn't verified",
    {},
    ({ resend }) => Object.assign(resend.domains[0] ?? {}, { status: "pending" }),
  ],
  [
    "somebody else's domain",
    "far.example isn't verified",
    { content: { ...fine, from_email: "a@far.example" } },
  ],
  [
    "an incomplete address",
    "“@shop.example” is no complete",
    { content: { ...fine, from_email: "@shop.example" } },
  ],
  [
    "no Resend account",
    "Connect your Resend account",
    {},
    ({ call }) => call("POST", "/resend/disconnect"),
  ],
])("%s is refused with a reason, and nothing is sent", async (_, words, fields, before) => {
  const shop = await campaignAccount();
  shop.account.write((tx) =>
    tx.run(
      `INSERT INTO contacts (id, user_id, first_name, email, phone, phone_digits, created_at, updated_at)
       VALUES ('c', ?, 'Ada', 'ada@x.example', '+14165550101', '14165550101', ?, ?)`,
      tx.userId,
      tx.now,
      tx.now,
    ),
  );
  const id = await shop.campaign(fields);
  await before?.(shop);
  const { status, body } = await shop.call("POST", `/campaigns/${id}/send-now`);
  expect(status).toBe(409);
  expect(body.message).toContain(words);
  await shop.pass(3);
  expect(shop.resend.mails).toEqual([]);
});

test.each<[what: string, words: string, fields: object]>([
  [
    "hours that never open",
    "never opens",
    { sending_window: { days: [1], start_hour: 9, end_hour: 9 } },
  ],
  [
    "a block that isn't known",
    "isn't known",
    { content: { blocks: [{ type: "applet", props: {} }] } },
  ],
  ["blocks that are nested too deeply", "within each other", { content: { blocks: [deep(20)] } }],
  [
    "a rule that isn't known",
    "isn't known",
    { audience_filter: { all: [{ type: "sql", value: "1" }] } },
  ],
])("%s can't even be stored", async (_, words, fields) => {
  const { call } = await campaignAccount();
  const { status, body } = await call("POST", "/campaigns", { name: "News", ...fields });
  expect(status).toBe(400);
  expect(body.message).toContain(words);
});

function deep(levels: number): object {
  const content = levels > 0 ? [deep(levels - 1)] : [];
  return { type: "container", props: {}, children: { content } };
}

test("without a public address, a mailbox is needed for unsubscribe emails", async () => {
  const { call, addContacts, campaign } = await campaignAccount({
    publicUrl: () => "http://localhost:4000",
  });
  addContacts(1);
  const { body } = await call("POST", `/campaigns/${await campaign()}/send-now`);
  expect(body.message).toContain("Connect a mailbox");
});

test("an error in all emails pauses the campaign, and everybody gets theirs after it is fixed", async () => {
  const { call, addContacts, campaign, resend, pass } = await campaignAccount();
  addContacts(3);
  const path = `/campaigns/${await campaign()}`;
  resend.refuseMails({ statusCode: 422, name: "invalid_from_address", message: "Invalid `from`." });
  await call("POST", `${path}/send-now`);
  await pass(3);
  expect((await call<CampaignReply>("GET", path)).body.campaign).toMatchObject({
    status: "paused",
    problem: "Resend refused: Invalid `from`.",
  });
  resend.refuseMails();
  await call("POST", `${path}/resume`);
  await pass(3);
  expect(resend.mails).toHaveLength(3);
});
