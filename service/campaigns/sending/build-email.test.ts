import { expect, test } from "vitest";
import type { CampaignReply } from "../../../domain/api/campaigns/campaigns.ts";
import type { FormReply } from "../../../domain/api/campaigns/forms.ts";
import { createContact } from "../../contacts/contacts.ts";
import { backupOf, restore } from "../../data/testing.ts";
import { testService } from "../../testing.ts";
import { campaignAccount, email } from "../testing.ts";

test("links with filled-in fields are the same in the HTML and the plain text", async () => {
  const shop = await campaignAccount();
  await shop.call("PATCH", "/resend/sender", { from_email: "hi@shop.example", from_name: "" });
  shop.account.write((tx) => createContact(tx, { first_name: "Mary Ann", email: "m@x.example" }));
  const html = `<p><a href="https://shop.example/?for={{first_name}}&x=1">Your page</a> or
    https://shop.example/book?for={{first_name}}. See www.shop.example/{{first_name}}</p>`;
  await shop.sending({ content: email("Hi", html) });
  await shop.pass(3);
  const [mail] = shop.resend.mails;
  expect(mail?.from).toBe(`"Ada's shop" <hi@shop.example>`);
  expect(mail?.html).toContain('href="https://shop.example/?for=Mary%20Ann&amp;x=1"');
  expect(mail?.html).toContain('<a href="https://shop.example/book?for=Mary%20Ann">https:');
  expect(mail?.text).toContain(
    "Your page (https://shop.example/?for=Mary%20Ann&x=1) or https://shop.example/book?for=Mary%20Ann. See http://www.shop.example/Mary%20Ann",
  );
});

test("pictures and forms of a campaign still open after it was moved from another account", async () => {
  const former = await testService().signUp();
  const form = await former.call<FormReply>("POST", "/forms", { template_id: "contact-me" });
  const picture = {
    data_b64: Buffer.from("\x89PNG\r\n\x1a\n", "latin1").toString("base64"),
    mime: "image/png",
  };
  const { body } = await former.call<{ url: string }>("POST", "/campaigns/upload-image", picture);
  const blocks = [
    { type: "image", props: { src: body.url } },
    { type: "button", props: { url: `${form.body.form.url}?utm_source=mail` } },
  ];
  const content = { subject: "Sale", blocks };
  const ab_test_config = {
    enabled: true,
    variants: ["a", "b"].map((id) => ({ id, name: id, content_json: JSON.stringify(content) })),
  };
  const audience_filter = { all: [{ type: "all_contacts" }] };
  const sale = { name: "Sale", content, ab_test_config, audience_filter };
  const made = await former.call<CampaignReply>("POST", "/campaigns", sale);
  const shop = await campaignAccount();
  const data = await backupOf(former);
  expect((await restore(shop, { data, mode: "merge" })).body).toMatchObject({ errors: [] });
  shop.addContacts(2);
  const { id } = made.body.campaign;
  const src = body.url.replace(former.account.id, shop.account.id);
  expect((await shop.read(id)).content.blocks?.[0]?.props).toEqual({ src });
  expect((await shop.call("POST", `/campaigns/${id}/send-now`)).status).toBe(200);
  await shop.pass(3);
  expect(shop.resend.mails).toHaveLength(2);
  for (const { html = "" } of shop.resend.mails) {
    const addresses = [/<img[^>]* src="([^"]+)"/, /href="([^"]+utm_source[^"]+)"/].map(
      (place) => place.exec(html)?.[1]?.replaceAll("&amp;", "&") ?? "",
    );
    for (const address of addresses) {
      expect((await shop.on.service.fetch(new Request(address))).status, address).toBe(200);
    }
  }
});
