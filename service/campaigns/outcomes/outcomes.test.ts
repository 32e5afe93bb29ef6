import { createHmac } from "node:crypto";
import { expect, test } from "vitest";
import type { CampaignReply } from "../../../domain/api/campaigns/campaigns.ts";
import { HOUR_MS } from "../../../domain/durations.ts";
import { WEBHOOK_SECRET } from "../../core/providers/resend-testing.ts";
import { insert } from "../../core/store/account.ts";
import { campaignAccount, email } from "../testing.ts";

type Shop = Awaited<ReturnType<typeof campaignAccount>>;

async function sentTo(shop: Shop, count: number, fields: object = {}): Promise<string> {
  shop.addContacts(count);
  const id = await shop.campaign(fields);
  expect((await shop.call("POST", `/campaigns/${id}/send-now`)).status).toBe(200);
  await shop.pass(count / 4 + 3);
  expect(shop.resend.mails).toHaveLength(count);
  return id;
}

const countsOf = async ({ call }: Shop, id: string) =>
  (await call<{ analytics: object }>("GET", `/campaigns/${id}/analytics`)).body.analytics;

/** Sends an event about an email, signed like Resend's. */
function newsOf({ on, resend }: Shop) {
  const path = new URL(resend.webhooks[0] ?? "").pathname;
  let number = 0;
  return async (
    type: string,
    mail: number,
    event = `e${++number}`,
    secret = WEBHOOK_SECRET,
    bounce = "Permanent",
  ) => {
    const now = on.service.now();
    const to = resend.mails[mail - 1]?.to;
    const data = { email_id: `m${mail}`, to, bounce: { type: bounce, message: "No such mailbox" } };
    const body = JSON.stringify({ type: `email.${type}`, created_at: now.toISOString(), data });
    const timestamp = String(Math.floor(now.getTime() / 1_000));
    const key = Buffer.from(secret.replace("whsec_", ""), "base64");
    const signature = createHmac("sha256", key)
      .update(`${event}.${timestamp}.${body}`)
      .digest("base64");
    const headers = {
      "content-type": "application/json",
      "svix-id": event,
      "svix-timestamp": timestamp,
      "svix-signature": `v1,${signature}`,
    };
    const request = new Request(`http://service${path}`, { method: "POST", headers, body });
    return (await on.service.fetch(request)).status;
  };
}

test("an event about an email that isn't stored yet is refused, so that Resend repeats it", async () => {
  const shop = await campaignAccount();
  const tell = newsOf(shop);
  shop.addContacts(1);
  const id = await shop.campaign();
  await shop.call("POST", `/campaigns/${id}/send-now`);
  shop.resend.loseAnswer();
  await shop.pass(2);
  expect(shop.resend.mails).toHaveLength(1);
  expect(await tell("bounced", 1, "same")).toBe(409);
  await shop.pass(2, 60_000);
  expect(await tell("bounced", 1, "same")).toBe(200);
  expect(await countsOf(shop, id)).toMatchObject({ recipients: 1, bounced: 1 });
});

test("a service that has moved soon asks Resend for events, and later connects the webhook again", async () => {
  let publicUrl = "https://old.halvery.example";
  const shop = await campaignAccount({ publicUrl: () => publicUrl });
  const { resend, pass, account } = shop;
  account.write((tx) => insert(tx, "email_accounts", { email_address: "ada@shop.example" }));
  publicUrl = "http://localhost:4000";
  await sentTo(shop, 1);
  // After an earlier campaign, Resend is asked less and less often.
  await pass(40, HOUR_MS);
  const id = await shop.sending();
  await pass(3);
  const [, last] = resend.mails;
  if (last) last.last_event = "opened";
  await pass(2, 60_000);
  expect(await countsOf(shop, id)).toMatchObject({ opened_unique: 1 });
  publicUrl = "https://new.halvery.example";
  await pass(2, HOUR_MS);
  expect(resend.webhooks.map((url) => new URL(url).host)).toEqual([
    "old.halvery.example",
    "new.halvery.example",
  ]);
});

test("a service that has moved also asks for events of earlier emails", async () => {
  let publicUrl = "https://old.halvery.example";
  const shop = await campaignAccount({ publicUrl: () => publicUrl });
  const id = await sentTo(shop, 1);
  publicUrl = "https://new.halvery.example";
  const [mail] = shop.resend.mails;
  if (mail) mail.last_event = "opened";
  await shop.pass(7, HOUR_MS);
  expect(await countsOf(shop, id)).toMatchObject({ opened_unique: 1 });
  expect(new URL(shop.resend.webhooks.at(-1) ?? "").host).toBe("new.halvery.example");
});

test("only a permanent bounce puts the address on the do-not-email list", async () => {
  const shop = await campaignAccount();
  const id = await sentTo(shop, 2);
  const tell = newsOf(shop);
  await tell("bounced", 1, undefined, undefined, "Transient");
  await tell("bounced", 2, undefined, undefined, "Permanent");
  expect(await countsOf(shop, id)).toMatchObject({ failed: 1, bounced: 1 });
  const { body } = await shop.call("GET", "/email-suppressions");
  expect(body.suppressions).toMatchObject([{ email: shop.resend.mails[1]?.to[0] }]);
});

test("after an address was corrected, a bounce concerns the address that was used", async () => {
  const shop = await campaignAccount();
  const steps = [0, 60].map((delay_seconds) => ({
    delay_seconds,
    content_json: email("Hello", "<p>Hi</p>"),
  }));
  await sentTo(shop, 1, { send_mode: "drip", steps });
  const { id } = shop.account.get<{ id: string }>("SELECT id FROM contacts") ?? {};
  await shop.call("PATCH", `/contacts/${id}`, { email: "new@x.example" });
  await shop.pass(70);
  expect(shop.resend.mails[1]?.to).toEqual(["new@x.example"]);
  await newsOf(shop)("bounced", 2);
  const { body } = await shop.call("GET", "/email-suppressions");
  expect(body.suppressions).toMatchObject([{ email: "new@x.example" }]);
});

test("each signed event of Resend counts once, and a spam complaint unsubscribes", async () => {
  const shop = await campaignAccount();
  const { resend, call } = shop;
  const id = await sentTo(shop, 4);
  const tell = newsOf(shop);
  expect(await tell("opened", 1, "forged", "whsec_AAAA")).toBe(403);
  await tell("clicked", 1);
  await tell("opened", 1, "same");
  await tell("opened", 1, "same");
  await tell("delivered", 2);
  await tell("bounced", 3);
  await tell("complained", 4);
  expect(await countsOf(shop, id)).toMatchObject({
    sent: 2,
    delivered: 2,
    opened_unique: 1,
    clicked_unique: 1,
    bounced: 1,
    unsubscribed: 1,
  });
  const { body } = await call<CampaignReply>("GET", `/campaigns/${id}`);
  expect(body.campaign.totals).toMatchObject({ opened: 2, clicked: 1 });

  // Recipients who didn't open it, without those who can't be reached or have opted out.
  const copy = await call<CampaignReply>("POST", `/campaigns/${id}/duplicate`, {
    audience: "non_openers",
  });
  const { audience_filter: filter } = copy.body.campaign;
  const reach = await call("POST", "/campaigns/preview-audience", { filter, channel: "email" });
  expect(reach.body).toMatchObject({ count: 1, sample: [{ email: resend.mails[1]?.to[0] }] });
});

test("one click in the email unsubscribes for good, but opening the link doesn't", async () => {
  const shop = await campaignAccount();
  const id = await sentTo(shop, 2);
  const [mail] = shop.resend.mails;
  const headers = mail?.headers ?? {};
  expect(headers["List-Unsubscribe-Post"]).toBe("List-Unsubscribe=One-Click");
  const link = /<(https:[^>]+)>/.exec(headers["List-Unsubscribe"] ?? "")?.[1] ?? "";
  expect(mail?.html).toContain(`href="${link}"`);
  expect(mail?.text).toContain(link);
  const ask = async (method: string) =>
    (await shop.on.service.fetch(new Request(link, { method }))).text();
  expect(await ask("GET")).toContain("Unsubscribe?");
  expect(await countsOf(shop, id)).toMatchObject({ unsubscribed: 0 });
  expect(await ask("POST")).toContain("You are unsubscribed");
  await ask("POST");
  expect(await countsOf(shop, id)).toMatchObject({ unsubscribed: 1 });
  const all = { filter: { all: [{ type: "all_contacts" }] }, channel: "email" };
  expect((await shop.call("POST", "/campaigns/preview-audience", all)).body.count).toBe(1);
});

test("without a public address, the service asks for events, reads unsubscribe emails and attaches pictures", async () => {
  const shop = await campaignAccount({
    publicUrl: () => "http://localhost:4000",
    env: { HALVERY_TEST: "1" },
  });
  const { account, call, resend, on } = shop;
  account.write((tx) => insert(tx, "email_accounts", { email_address: "ada@shop.example" }));
  const data_b64 = Buffer.from("\x89PNG\r\n\x1a\nrest", "latin1").toString("base64");
  const picture = { data_b64, mime: "image/png", original_filename: "a.png" };
  const { url } = (await call<{ url: string }>("POST", "/campaigns/upload-image", picture)).body;
  const html = `<p>Look &middot; <a href="tel:5">5</a></p><img src="${url}">`;
  const id = await sentTo(shop, 2, { content: email("Look", html) });

  const [first, second] = resend.mails;
  expect(first?.attachments).toMatchObject([{ content: data_b64, content_type: "image/png" }]);
  expect(first?.html).toContain(`src="cid:${first?.attachments?.[0]?.content_id}"`);
  expect(first?.text).toMatch(/^Look · 5\n/);
  expect(resend.requests).not.toContain("POST /emails/batch");

  if (second) second.last_event = "opened";
  await shop.pass(3, 60_000);
  expect(await countsOf(shop, id)).toMatchObject({ sent: 1, delivered: 1, opened_unique: 1 });

  const subject = /subject=([^>]+)>/.exec(first?.headers?.["List-Unsubscribe"] ?? "")?.[1] ?? "";
  const [owner] = on.service.directory.all<{ email: string }>("SELECT email FROM identities");
  await on.call("POST", "/test/inbound", {
    kind: "email",
    account: owner?.email,
    to: "ada@shop.example",
    from: "p1@x.example",
    subject: decodeURIComponent(subject),
    text: "",
  });
  await shop.pass(2);
  expect(await countsOf(shop, id)).toMatchObject({ unsubscribed: 1 });
  // The email doesn't wait for a reply.
  expect(account.all("SELECT folder, is_read FROM email_messages")).toEqual([
    { folder: "archive", is_read: 1 },
  ]);
});

test("an automatic reply doesn't count as a reply", async () => {
  const shop = await campaignAccount({ env: { HALVERY_TEST: "1" } });
  shop.account.write((tx) => insert(tx, "email_accounts", { email_address: "ada@shop.example" }));
  const id = await sentTo(shop, 1);
  const [owner] = shop.on.service.directory.all<{ email: string }>("SELECT email FROM identities");
  const replied = async (header: string) => {
    const lines = ["From: p1@x.example", "To: ada@shop.example", "Subject: Re: Hello", header];
    const raw = [...lines, `Message-ID: <${header.length}@x.example>`, "", "Away"].join("\r\n");
    await shop.on.call("POST", "/test/inbound", {
      kind: "email",
      account: owner?.email,
      to: "ada@shop.example",
      raw,
    });
    await shop.pass(2);
    return countsOf(shop, id);
  };
  expect(await replied("Auto-Submitted: auto-replied")).toMatchObject({ replied: 0 });
  expect(await replied("Auto-Submitted: no")).toMatchObject({ replied: 1 });
});
