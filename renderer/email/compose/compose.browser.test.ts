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
/** A stranger can put anything into a public form. */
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
        get: (id: string) => [ada, ben].find((one) => one.id === id),
        findDuplicates: (probe: object) =>
          [ben].filter((one) => Object.is(one.email, Object(probe).email)),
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

test("a letter that can't be sent is kept, and calls its reader by nothing but their name", async () => {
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

test("by keyboard, copies lead to their field, and the subject to the message", async () => {
  const page = await compose({});
  await page.getByRole("button", { name: "+ Add Cc / Bcc" }).press("Enter");
  await page.keyboard.type("ben@example.test");
  expect(await page.getByLabel("Cc", { exact: true }).inputValue()).toBe("ben@example.test");
  await page.getByLabel("Subject").press("Tab");
  await page.keyboard.type("A table");
  expect(await page.getByLabel("Message", { exact: true }).inputValue()).toBe("A table");
});

test("a letter to a contact found while typing is saved, and its draft goes once it is sent", async () => {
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

test("Enter takes whom was typed, however fast, and never somebody found before", async () => {
  const page = await compose({});
  const to = page.getByLabel("To", { exact: true });
  // Others are offered when the next one is typed.
  await to.fill("b");
  await page.getByRole("option", { name: /^Ben/ }).waitFor();
  await to.fill("eve@far.test");
  await to.press("Enter");
  expect(await to.inputValue()).toBe("eve@far.test, ");
  // Ada's address ends like this one.
  await to.fill("da@example.test");
  await page.getByRole("option", { name: "ada@example.test" }).waitFor();
  await to.press("Enter");
  expect(await to.inputValue()).toBe("da@example.test, ");
  await to.fill("ada");
  await to.press("Enter");
  await expect.poll(() => to.inputValue()).toBe("ada@example.test, ");
});

test("a known address typed by hand fills the letter, too", async () => {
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

test("a letter that goes to somebody else after all is theirs: its greeting, and where it is filed", async () => {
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
  // Ada's address is a part of this one, whose owner nobody knows.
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

test("what another computer has made of a draft is shown before it is saved or sent", async () => {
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

test("a letter that was on its way when the window ended is there again only if it hasn't gone", async () => {
  const asked: unknown[] = [];
  const gone = new Set<unknown>();
  let isAway = true;
  const page = await compose({
    send: ({ request_id }: EmailToSend) => {
      asked.push(request_id);
      return new Promise(() => {});
    },
    wasTaken(id: string) {
      if (isAway) throw new Error("Nobody answers.");
      return gone.has(id);
    },
  });
  const dialog = page.getByRole("dialog");
  const subject = dialog.getByLabel("Subject");
  const again = async () => {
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
    await expect.poll(() => asked.length).toBe(n);
    isAway = n === 1;
    if (n === 3) gone.add(asked[2]);
    expect(await again()).toBe(n === 3 ? "" : "Your quote");
  }
  // While nobody could say whether it had gone, it was the same one.
  expect([asked[1] === asked[0], asked[2] === asked[0]]).toEqual([true, false]);
});
