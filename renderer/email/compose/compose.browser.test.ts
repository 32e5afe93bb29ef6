import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import type { EmailDraft, EmailToSend } from "../../../bridge/contract/email.ts";
import { openPage, type StubApi } from "../../testing/browser.ts";

const user = { id: "maya", email: "maya@example.test", onboarding_completed_at: "2026-01-05" };
const contact = (id: string, first_name: string, fields: object = {}) => ({
  id,
  first_name,
  last_name: null,
  email: `${id}@example.test`,
  tags: [],
  unsubscribed_channels: [],
  ...fields,
});
/** Anybody can enter such a name in a public form. */
const ada = contact("ada", "{{cf.note}}", {
  custom_field_values: JSON.stringify({ note: "secret" }),
});
const ben = contact("ben", "Ben");
const mailbox = (id: string) => ({ id, email: `${id}@shop.test`, display_name: null });

async function compose(email: StubApi, api: StubApi = {}): Promise<Page> {
  const page = await openPage("", {
    api: {
      auth: { getActiveSession: () => ({ user }) },
      settings: { getAll: () => ({ display_name: "Maya" }), get: () => null, set: () => {} },
      contacts: {
        list: () => [ada, ben],
        count: () => 2,
        get: (id: string) => [ada, ben].find((person) => person.id === id),
        findDuplicates: (probe: object) =>
          [ben].filter((person) => Object.is(person.email, Object(probe).email)),
        pick: (text: string) => [ben, ada].filter(({ email }) => email.includes(text)),
      },
      customFields: { list: () => [] },
      emailTemplates: {
        list: () => [
          { id: "t", name: "Hello", subject: "Hi {{first_name}}", body: "Dear {{first_name}}" },
        ],
      },
      ...api,
      email: {
        mailboxes: () => [mailbox("desk"), mailbox("sales")],
        sendAs: { list: () => [{ account_id: "sales", email_address: "quotes@shop.test" }] },
        lastUsedAccount: () => ({ account_id: "sales" }),
        ...email,
      },
    },
  });
  await page.getByRole("heading", { level: 1 }).waitFor();
  await page.evaluate('location.hash = "#/contacts/ada"');
  await page.locator("header").getByRole("button", { name: "Email" }).click();
  return page;
}

test("an email that can't be sent is kept, and a contact's name is never taken for a merge field", async () => {
  const sent: EmailToSend[] = [];
  const tasks: { title: string }[] = [];
  const page = await compose(
    {
      send(message: EmailToSend) {
        sent.push(message);
        if (sent.length === 1) throw new Error("550 Try again later");
        return { email_id: "e", message_id: "m" };
      },
    },
    { tasks: { create: (task: { title: string }) => tasks.push(task) } },
  );
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  const from = page.getByLabel("From", { exact: true });
  await expect.poll(() => from.inputValue()).toBe("sales::");
  const message = page.getByLabel("Message", { exact: true });
  await message.fill("Half an hour's work");
  const takeTemplate = async () => {
    await press("Use template");
    await page.getByRole("button", { name: /^Hello/ }).click();
    await expect.poll(() => message.inputValue()).toMatch(/^Dear/);
  };
  await takeTemplate();
  await message.press("Control+z");
  expect(await message.inputValue()).toBe("Half an hour's work");
  await takeTemplate();
  await press("Send");
  await page.getByText("550 Try again later").waitFor();
  await press("Cancel");
  await page.locator("header").getByRole("button", { name: "Email" }).click();

  await from.selectOption("quotes@shop.test · via sales@shop.test");
  await page.getByLabel("Remind me to follow up in").check();
  await page.keyboard.press("Control+Enter");
  await page.getByText("Email sent.").waitFor();
  expect(sent[1]).toMatchObject({
    account_id: "sales",
    from_email: "quotes@shop.test",
    to: "ada@example.test",
    contact_id: "ada",
    subject: "Hi {{cf.note}}",
    body: "Dear {{cf.note}}",
  });
  await expect
    .poll(() => tasks)
    .toMatchObject([{ contact_id: "ada", title: "Follow up: Hi {{cf.note}}" }]);
  await page.locator("header").getByRole("button", { name: "Email" }).click();
  expect(await page.getByLabel("Message").inputValue()).toBe("");
});

test("with the keyboard, the Cc button leads to its field, and Tab from the subject to the message", async () => {
  const page = await compose({});
  await page.getByRole("button", { name: "+ Add Cc / Bcc" }).press("Enter");
  await page.keyboard.type("ben@example.test");
  expect(await page.getByLabel("Cc", { exact: true }).inputValue()).toBe("ben@example.test");
  await page.getByLabel("Subject").press("Tab");
  await page.keyboard.type("A table");
  expect(await page.getByLabel("Message", { exact: true }).inputValue()).toBe("A table");
});

test("an email to a suggested contact can be saved as a draft, which is deleted when the email is sent", async () => {
  const sent: EmailToSend[] = [];
  const drafts: EmailDraft[] = [];
  const page = await compose({
    send: (message: EmailToSend) => sent.push(message),
    saveDraft(draft: EmailDraft) {
      drafts.push(draft);
      return { ok: true, id: "d1" };
    },
  });
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  const to = page.getByLabel("To", { exact: true });
  await to.fill("x@far.test, be");
  await page.getByRole("option", { name: /^Ben/ }).waitFor();
  await page.keyboard.press("Enter");
  expect(await to.inputValue()).toBe("x@far.test, ben@example.test, ");
  await page.getByText("Linked to Ben").waitFor();
  await page.getByLabel("Subject").fill("For {{first_name}}");
  await page.getByLabel("Message").fill("Hello");
  await press("Save draft");
  await press("Update draft");
  await expect
    .poll(() => drafts)
    .toMatchObject([{ id: null, subject: "For {{first_name}}" }, { id: "d1" }]);

  const files = page.locator('input[type="file"][multiple]');
  await files.setInputFiles({ name: "a.txt", mimeType: "text/plain", buffer: Buffer.alloc(10) });
  await press("Schedule");
  await press("Tomorrow");
  await press("Apply");
  await page.getByText("Attachments are not supported on scheduled sends").waitFor();
  await page.getByRole("button", { name: "Schedule", exact: true }).click();
  await page.getByText("Remove the files or send now.").waitFor();
  await press("Send now instead");
  await press("Send");
  await expect.poll(() => sent).toHaveLength(1);
  const draft = { id: "d1", before: { subject: "For {{first_name}}", body_text: "Hello" } };
  expect(sent).toMatchObject([{ subject: "For Ben", contact_id: "ben", draft }]);
  expect(sent[0]?.attachments).toMatchObject([{ filename: "a.txt" }]);
});

test("Enter takes the typed address or its match, never an older suggestion", async () => {
  const page = await compose({});
  const to = page.getByLabel("To", { exact: true });
  // Ben is still suggested when the next address is typed.
  await to.fill("b");
  await page.getByRole("option", { name: /^Ben/ }).waitFor();
  await to.fill("eve@far.test");
  await to.press("Enter");
  expect(await to.inputValue()).toBe("eve@far.test, ");
  // This address is a part of Ada's.
  await to.fill("da@example.test");
  await page.getByRole("option", { name: "ada@example.test" }).waitFor();
  await to.press("Enter");
  expect(await to.inputValue()).toBe("da@example.test, ");
  // The user doesn't wait for the suggestions.
  await to.fill("a");
  await page.getByRole("option", { name: /^Ben/ }).waitFor();
  await to.fill("ada");
  await to.press("Enter");
  await page.keyboard.press("Tab");
  await expect.poll(() => to.inputValue()).toBe("ada@example.test, ");
});

test("placeholders are also filled in if the user types a contact's address by hand", async () => {
  const sent: EmailToSend[] = [];
  const page = await compose({ send: (message: EmailToSend) => sent.push(message) });
  await page.getByLabel("To", { exact: true }).fill("ben@example.test; x@far.test");
  await page.getByText("+ Add Cc / Bcc").click();
  await page.getByLabel("Bcc").fill("a@far.test,, b@far.test ");
  await page.getByLabel("Subject").fill("For {{first_name}}");
  await page.getByLabel("Message").fill("Hello");
  await page.getByRole("button", { name: "Send", exact: true }).click();
  await expect
    .poll(() => sent)
    .toMatchObject([{ subject: "For Ben", bcc: ["a@far.test", "b@far.test"] }]);
});

test("if the recipient changes, the template is filled in again, and the email belongs to the new contact", async () => {
  const sent: EmailToSend[] = [];
  const page = await compose({ send: (message: EmailToSend) => sent.push(message) });
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  const to = page.getByLabel("To", { exact: true });
  const message = page.getByLabel("Message");
  await press("Use template");
  await page.getByRole("button", { name: /^Hello/ }).click();
  await expect.poll(() => message.inputValue()).toContain("cf.note");
  await to.fill("ben@example.test");
  await expect.poll(() => message.inputValue()).toBe("Dear Ben");
  await message.fill("Dear Ben, your results are in");
  // This address contains Ada's, but belongs to nobody known.
  await to.fill("cada@example.test");
  await page.getByText("The text was filled in for Ben.").waitFor();
  expect(await page.getByLabel("Subject").inputValue()).toBe("Hi {{first_name}}");
  await message.fill("Dear Cada");
  await press("Send");
  await expect
    .poll(() => sent)
    .toMatchObject([
      { to: "cada@example.test", subject: "Hi ", body: "Dear Cada", contact_id: null },
    ]);
});

test("changes made to a draft on another computer are shown before they are overwritten", async () => {
  const saved: EmailDraft[] = [];
  let refusal: object | null = null;
  const page = await compose({
    saveDraft(draft: EmailDraft) {
      if (refusal) throw Object.assign(new Error("Changed."), refusal);
      saved.push(draft);
      return { ok: true, id: "d1" };
    },
  });
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  const message = page.getByLabel("Message");
  await message.fill("Mine");
  await press("Save draft");
  await message.fill("Mine, too");
  refusal = { code: "CHANGED", present: { body_text: "Theirs" } };
  await press("Update draft");
  await page.getByText("meanwhile: “Theirs”").waitFor();
  refusal = null;
  await press("Update draft");
  await expect.poll(() => saved).toHaveLength(2);
  expect(saved[1]).toMatchObject({ body: "Mine, too", before: { body_text: "Theirs" } });
});

test("an email that was being sent when the window closed comes back only if it wasn't sent", async () => {
  const requestIds: unknown[] = [];
  const sentIds = new Set<unknown>();
  let isUnreachable = true;
  const page = await compose({
    send: ({ request_id }: EmailToSend) => {
      requestIds.push(request_id);
      return new Promise(() => {});
    },
    wasTaken(id: string) {
      if (isUnreachable) throw new Error("Nobody answers.");
      return sentIds.has(id);
    },
  });
  const dialog = page.getByRole("dialog");
  const subject = dialog.getByLabel("Subject");
  const reopen = async () => {
    await page.reload();
    await page.getByRole("heading", { level: 1 }).waitFor();
    await page.evaluate('location.hash = "#/contacts/ada"');
    await page.locator("header").getByRole("button", { name: "Email" }).click();
    return subject.inputValue();
  };
  await subject.fill("Your quote");
  await dialog.getByLabel("Message").fill("Here it is.");
  for (const n of [1, 2, 3]) {
    await dialog.getByRole("button", { name: "Send", exact: true }).click();
    await expect.poll(() => requestIds.length).toBe(n);
    isUnreachable = n === 1;
    if (n === 3) sentIds.add(requestIds[2]);
    expect(await reopen()).toBe(n === 3 ? "" : "Your quote");
  }
  // As long as the first request may have sent the email, the id stays the same. Once that is ruled out, there is a new
  // one.
  expect([requestIds[1] === requestIds[0], requestIds[2] === requestIds[0]]).toEqual([true, false]);
});
