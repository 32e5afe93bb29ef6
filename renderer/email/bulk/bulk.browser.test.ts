import { expect, test } from "vitest";
import type { BulkEmailBody } from "../../../domain/api/email.ts";
import { openPage } from "../../testing/browser.ts";

const user = { id: "maya", email: "maya@example.test", onboarding_completed_at: "2026-01-05" };
const contact = (id: string, email: string | null) => ({
  id,
  first_name: id,
  last_name: null,
  email,
  tags: [],
  unsubscribed_channels: [],
});
const contacts = [
  contact("Ada", "ada@far.test"),
  contact("Ben", null),
  contact("Cy", "cy@far.test"),
];

test("an email to the selected contacts is queued for those with an address, and the others are listed as skipped", async () => {
  const sent: BulkEmailBody[] = [];
  let asked = 0;
  function audience(_channel: string, { contactIds }: { contactIds: string[] }) {
    if (asked++ === 0) throw new Error("offline");
    return contacts.flatMap(({ id, email }) => (email && contactIds.includes(id) ? [id] : []));
  }
  const custom_field_values = '{"tier":"gold"}';
  const get = (id: string) => ({ ...contact(id, "-"), custom_field_values });
  const page = await openPage("", {
    api: {
      auth: { getActiveSession: () => ({ user }) },
      settings: { getAll: () => ({}), get: () => null, set: () => {} },
      contacts: {
        list: () => contacts,
        count: () => 3,
        get,
        audience,
        audienceReach: () => ({ all: 2 }),
      },
      customFields: { list: () => [] },
      emailTemplates: { list: () => [] },
      email: {
        isConfigured: () => true,
        mailboxes: () => [{ id: "desk", email: "desk@shop.test", display_name: "Desk" }],
        sendAs: { list: () => [{ account_id: "desk", email_address: "news@shop.test" }] },
        bulk(message: BulkEmailBody) {
          sent.push(message);
          if (sent.length === 1) throw new Error("The service is busy.");
          const skipped = [{ contact_id: "Cy", name: "Cy", reason: "On the do-not-email list" }];
          return { queued: 1, skipped, finishes_at: "2026-01-05T09:00:00.000Z" };
        },
      },
    },
  });
  await page.getByRole("heading", { level: 1 }).waitFor();
  await page.evaluate('location.hash = "#/contacts"');
  const press = (name: string | RegExp) => page.getByRole("button", { name, exact: true }).click();
  const dialog = page.getByRole("dialog");
  async function open(meanwhile = async () => {}) {
    await press("Send");
    await page.getByRole("menuitem", { name: "Send email" }).click();
    await meanwhile();
    await dialog.getByText("1 in your selection will be skipped.").waitFor();
    await press("Continue");
  }
  await page.getByText("Ada", { exact: true }).waitFor();
  await page.getByRole("checkbox").first().check();
  await open(() => press("Try again"));
  await dialog.getByLabel("Subject").fill("News");
  expect(await dialog.getByRole("button", { name: "Continue" }).isDisabled()).toBe(true);
  await dialog.getByLabel("Message").fill("Hi {{first_name}}, {{cf.tier}}");
  await press("Continue");
  await press("Queue for 2");
  await dialog.getByText("Not sent").waitFor();
  await press("Done");

  // After the error, the text is still there.
  await open();
  await press("Continue");
  await dialog.getByText("Hi Ada, gold").waitFor();
  await dialog.getByLabel("From").selectOption("news@shop.test · via desk@shop.test");
  await press("Queue for 2");
  await dialog.getByText("On the do-not-email list").waitFor();
  expect(sent[1]).toMatchObject({
    contact_ids: ["Ada", "Cy"],
    account_id: "desk",
    from_email: "news@shop.test",
    subject: "News",
    body_text: "Hi {{first_name}}, {{cf.tier}}",
  });
});
