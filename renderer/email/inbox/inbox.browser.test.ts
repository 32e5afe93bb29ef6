import { expect, test } from "vitest";
import type { EmailMessage } from "../../../bridge/contract/email.ts";
import { messageOf, openInbox, thread } from "./testing.ts";

test("conversations are marked as read, unless loading them fails, and several can be archived together", async () => {
  const unread = { unread_count: 1, is_read: 0 as const };
  const known_until = "2026-01-05T09:00:01.000Z";
  const last = { last_arrival: known_until };
  let threads = [
    thread("Ada", unread),
    thread("Bob", { ...unread, ...last }),
    thread("Cleo"),
    thread("Dan", last),
  ];
  const patches: unknown[] = [];
  let isReachable = false;
  const page = await openInbox({
    threads: () => ({ threads, next_before: null }),
    threadMessages(id: string) {
      if (!isReachable) throw new Error("The service is away.");
      threads = threads.map((item) =>
        item.thread_id === id ? { ...item, unread_count: 0, is_read: 1 } : item,
      );
      return [messageOf(thread(id))];
    },
    patchThread(id: string, patch: object) {
      if (id === "Cleo") throw new Error("Not now.");
      patches.push([id, patch]);
      threads = threads.map((item) => (item.thread_id === id ? { ...item, ...patch } : item));
    },
  });
  const heading = page.getByRole("heading", { name: "Email" }).locator("..");
  await page.getByText("About Ada").click();
  await page.getByText("The service is away.").waitFor();
  expect(await heading.textContent()).toContain("2 unread");
  isReachable = true;
  await page.getByRole("button", { name: "Try again" }).click();
  await page.getByText("1 message").waitFor();
  expect(await heading.textContent()).toContain("1 unread");

  const boxes = page.getByRole("checkbox", { name: "Select conversation" });
  await boxes.nth(1).focus();
  await page.keyboard.press("Space");
  await boxes.last().click({ modifiers: ["Shift"], force: true });
  await page.getByText("3 selected").waitFor();
  await page.getByRole("button", { name: "Archive", exact: true }).first().click();
  await page.getByText("Could not archive 1 conversation.").waitFor();
  expect(patches).toEqual([
    ["Bob", { folder: "archive", known_until }],
    ["Dan", { folder: "archive", known_until }],
  ]);
  await expect.poll(() => page.getByRole("listitem").filter({ hasText: "About" }).count()).toBe(2);
  await page.getByRole("tab", { name: "Archive" }).click();
  await page.getByText("About Dan").waitFor();
});

/** A mailbox with one conversation, whose emails are as long as their `lines`. */
function conversation(messages: EmailMessage[], lines: Record<string, number> = {}) {
  const mailbox = {
    messages,
    unread: () => mailbox.messages.filter(({ is_read }) => !is_read).map(({ id }) => id),
    api: {
      threads: () => {
        const last_arrival = mailbox.messages.map(({ id }) => id).join();
        const unread_count = mailbox.unread().length;
        return { threads: [thread("Ada", { last_arrival, unread_count })], next_before: null };
      },
      threadMessages: () => mailbox.messages,
      patchThread(_: string, { seen }: { seen?: string }) {
        const end = mailbox.messages.findIndex(({ id }) => id === seen);
        mailbox.messages = mailbox.messages.map((message, index) =>
          index <= end ? { ...message, is_read: 1 } : message,
        );
      },
      messageBody: (id: string) => ({
        body_text: `Says the ${id} one${"\n.".repeat(lines[id] ?? 0)}`,
        body_html: null,
      }),
    },
  };
  return mailbox;
}

const first = messageOf(thread("Ada"), { id: "first", is_read: 1 });

test("a new email in the open conversation stays unread until the user asks for it, but their own is shown", async () => {
  const mailbox = conversation([first]);
  const page = await openInbox(mailbox.api);
  const check = () => page.getByRole("button", { name: "Check for new mail" }).click();
  await page.getByText("About Ada").click();
  await page.getByText("Says the first one").waitFor();
  const received = { ...first, id: "new", is_read: 0 as const };
  mailbox.messages = [first, received, { ...first, id: "own", direction: "outbound" }];
  await check();
  await page.getByText("Says the own one").waitFor();
  await page.mouse.move(300, 300);
  const pane = page.getByRole("region", { name: "Conversation" });
  expect(await pane.getByText("2 messages").count()).toBe(1);
  expect(mailbox.unread()).toEqual(["new"]);
  const newEmail = page.getByRole("button", { name: "New email", exact: true });
  await newEmail.click();
  await page.getByText("Says the new one").waitFor();
  await newEmail.waitFor({ state: "detached" });
  await expect.poll(mailbox.unread).toEqual([]);

  mailbox.messages = [...mailbox.messages, { ...received, id: "next" }];
  await check();
  await newEmail.waitFor();
  await page.getByText("About Ada").first().click();
  await page.getByText("Says the next one").waitFor();
  await expect.poll(mailbox.unread).toEqual([]);
});

test("archiving the open conversation leaves a new email in the inbox that isn't shown yet", async () => {
  const mailbox = conversation([first]);
  const patches: unknown[] = [];
  const patchThread = (_: string, patch: object) => void patches.push(patch);
  const page = await openInbox({ ...mailbox.api, patchThread });
  await page.getByText("About Ada").click();
  await page.getByText("Says the first one").waitFor();
  mailbox.messages = [first, { ...first, id: "new", is_read: 0 }];
  await page.getByRole("button", { name: "Check for new mail" }).click();
  await page.getByRole("button", { name: "New email", exact: true }).waitFor();
  await page.getByRole("button", { name: "Archive", exact: true }).click();
  await expect.poll(() => patches).toEqual([{ folder: "archive", known_until: "first" }]);
});

test("an unread email below a long one counts as read once the user has scrolled to it", async () => {
  const unread = ["long", "next"].map((id) => ({ ...first, id, is_read: 0 as const }));
  const mailbox = conversation([first, ...unread], { long: 100 });
  const page = await openInbox(mailbox.api);
  await page.getByText("About Ada").click();
  await page.getByText("Says the long one").waitFor();
  await expect.poll(mailbox.unread).toEqual(["next"]);
  await page.waitForTimeout(1_500);
  expect(mailbox.unread()).toEqual(["next"]);
  await page.getByText("Says the next one").scrollIntoViewIfNeeded();
  await expect.poll(mailbox.unread).toEqual([]);
});

test("an email that the user has marked as unread counts as read once they have answered it", async () => {
  const mailbox = conversation([{ ...first, is_read: 0 }]);
  const page = await openInbox(mailbox.api);
  await page.getByText("About Ada").click();
  await expect.poll(mailbox.unread).toEqual([]);
  mailbox.messages = [{ ...first, is_read: 0 }];
  await page.waitForTimeout(1_500);
  expect(mailbox.unread()).toEqual(["first"]);
  mailbox.messages = [...mailbox.messages, { ...first, id: "own", direction: "outbound" }];
  await page.getByRole("button", { name: "Check for new mail" }).click();
  await expect.poll(mailbox.unread).toEqual([]);
});

test("if the window opens by itself, as after a crash, nothing counts as read until somebody is there", async () => {
  const mailbox = conversation([first]);
  const page = await openInbox(mailbox.api);
  await page.getByText("About Ada").click();
  await page.getByText("Says the first one").waitFor();
  mailbox.messages = [{ ...first, is_read: 0 }];
  await page.evaluate("history.replaceState(history.state, '', '?again' + location.hash)");
  await page.reload();
  await page.getByText("Says the first one").waitFor();
  await page.waitForTimeout(500);
  expect(mailbox.unread()).toEqual(["first"]);
  await page.mouse.move(600, 400);
  await expect.poll(mailbox.unread).toEqual([]);
});

test("a reply to all leaves out the user, and a forwarded email contains the attachments", async () => {
  const sent: { [field: string]: unknown }[] = [];
  const list = (...addresses: string[]) => JSON.stringify(addresses.map((email) => ({ email })));
  const page = await openInbox({
    sendAs: { list: () => [{ id: "a", account_id: "box", email_address: "sales@shop.test" }] },
    threadMessages: () => [
      messageOf(thread("Ada", { has_attachments: 1 }), {
        to_addresses: list("Maya@shop.test", "bob@example.test"),
        cc_addresses: list("sales@shop.test", "bob@example.test", "cleo@example.test"),
        reply_to: list("desk@example.test"),
      }),
    ],
    listAttachments: () => [{ id: "f1", filename: "plan.txt", content_type: "text/plain" }],
    attachmentBytes: () => [72, 105],
    send(message: { [field: string]: unknown }) {
      sent.push(message);
      return { message_id: null, email_id: "new" };
    },
  });
  await page.getByText("About Ada").click();
  await page.getByRole("button", { name: "Reply all" }).click();
  const dialog = page.getByRole("dialog");
  await dialog.getByPlaceholder("Write your message…").fill("Gladly.");
  await dialog.getByRole("button", { name: "Send reply" }).click();
  await expect.poll(() => sent.length).toBe(1);
  expect(sent[0]).toMatchObject({
    account_id: "box",
    to: "desk@example.test",
    cc: ["bob@example.test", "cleo@example.test"],
    subject: "Re: About Ada",
    in_reply_to: "<Ada@example.test>",
  });

  await page.getByRole("button", { name: "Forward" }).click();
  await dialog.getByText("plan.txt").waitFor();
  await dialog.getByRole("button", { name: "Use template" }).click();
  await page.getByRole("button", { name: /^Pass on/ }).click();
  await dialog.getByLabel("To", { exact: true }).fill("eve@example.test");
  await dialog.getByRole("button", { name: "Send", exact: true }).click();
  await expect.poll(() => sent.length).toBe(2);
  expect(sent[1]).toMatchObject({
    subject: "For you",
    attachments: [{ filename: "plan.txt", data_base64: "SGk=" }],
  });
  expect(sent[1]?.body).toMatch(/^Please help\.\n\n-+ Forwarded .*\nFrom: Ada <Ada@example\.test>/);
});

test("an unsent reply is kept for its conversation, and isn't offered in another one", async () => {
  const messages = [messageOf(thread("Ada", { subject: "Invoice" }))];
  const page = await openInbox({
    threads: () => ({ threads: [thread("Ada"), thread("Eve")], next_before: null }),
    threadMessages: (id: string) =>
      id === "Ada" ? messages : [messageOf(thread("Eve", { subject: "Invoice" }))],
  });
  const dialog = page.getByRole("dialog");
  const to = dialog.getByLabel("To", { exact: true });
  const begin = async (subject: string, how: string) => {
    await page.getByText(subject).first().click();
    await page.getByRole("button", { name: how, exact: true }).first().click();
    await to.waitFor();
  };
  const cancel = () => dialog.getByRole("button", { name: "Cancel" }).click();
  await begin("About Ada", "Forward");
  await to.fill("accounts@far.test");
  await cancel();
  await begin("About Eve", "Forward");
  expect(await to.inputValue()).toBe("");
  expect(await dialog.getByLabel("Message").inputValue()).toContain("From: Eve");
  await cancel();
  await begin("About Ada", "Forward");
  expect(await to.inputValue()).toBe("accounts@far.test");
  await cancel();

  await begin("About Ada", "Reply");
  await dialog.getByLabel("Message").fill("It was paid");
  await cancel();
  messages.push(messageOf(thread("Ada"), { id: "second", message_id: "<second@example.test>" }));
  // Older versions kept a reply like this.
  await page.evaluate(() => {
    const begun = { to: "Eve@example.test", cc: "", bcc: "", subject: "Re: Invoice", body: "" };
    const name = "hv.draft email <Eve@example.test> Eve@example.test Re: Invoice";
    const draft = { letter: { ...begun, body: "Which one?" }, from: begun };
    localStorage.setItem(name, JSON.stringify(draft));
  });
  await begin("About Eve", "Reply");
  expect(await dialog.getByLabel("Message").inputValue()).toBe("Which one?");
  await cancel();
  await begin("About Ada", "Reply");
  expect(await dialog.getByLabel("Message").inputValue()).toBe("It was paid");
});

test("every unread email is expanded", async () => {
  const messages = ["old", "first new", "second new", "answer", "third new", "latest"];
  const page = await openInbox({
    threadMessages: () =>
      messages.map((id) =>
        messageOf(thread("Ada"), { id, body_text: id, is_read: id.endsWith("new") ? 0 : 1 }),
      ),
    messageBody: (id: string) => ({ body_text: `Says the ${id} one`, body_html: null }),
  });
  await page.getByText("About Ada").click();
  await page.getByText("Says the latest one").waitFor();
  expect(await page.getByText(/^Says the/).allTextContents()).toEqual([
    "Says the first new one",
    "Says the second new one",
    "Says the third new one",
    "Says the latest one",
  ]);
  expect(await page.getByText("Says the first new one").boundingBox()).toMatchObject({
    y: expect.toSatisfy((y) => y > 0 && y < 400),
  });
});

test("placeholders in a quoted email are never filled in, not even in a draft", async () => {
  const quoted = messageOf(thread("Ada"), { subject: "{{cf.tier}}", body_text: "{{cf.tier}}" });
  const stored: { [field: string]: unknown }[] = [];
  const sent: { [field: string]: unknown }[] = [];
  const draft = thread("Draft", { folder: "drafts", direction: "outbound" });
  const page = await openInbox({
    threads: () => ({ threads: [thread("Ada"), draft], next_before: null }),
    threadMessages: (id: string) => {
      const [{ subject, body } = {}] = stored;
      const kept = { subject, body_text: body, folder: "drafts" } as Partial<EmailMessage>;
      return [id === "Ada" ? quoted : messageOf(draft, kept)];
    },
    saveDraft: (saved: { [field: string]: unknown }) => ({ ok: true, id: `${stored.push(saved)}` }),
    send: (message: { [field: string]: unknown }) => sent.push(message),
    cancelScheduled: () => {},
  });
  await page.getByText("About Ada").click();
  await page.getByRole("button", { name: "Forward" }).click();
  const dialog = page.getByRole("dialog");
  const message = dialog.getByPlaceholder("Write your message…");
  await message.fill(`For {{first_name|you}}${await message.inputValue()}`);
  await dialog.getByRole("button", { name: "Save draft" }).click();
  await expect.poll(() => stored.length).toBe(1);
  await dialog.getByRole("button", { name: "Cancel" }).click();

  await page.getByRole("tab", { name: "Drafts" }).click();
  await page.getByText("About Draft").click();
  await dialog.getByLabel("To", { exact: true }).fill("eve@example.test");
  await dialog.getByRole("button", { name: "Send", exact: true }).click();
  await expect.poll(() => sent.length).toBe(1);
  expect(sent[0]?.subject).toBe("Fwd: {{cf.tier}}");
  expect(sent[0]?.body).toMatch(/^For you\n.*\n\{\{cf\.tier\}\}$/s);
});

test("the list only shows the last search, and keeps older emails when new ones arrive", async () => {
  const searches: unknown[] = [];
  const slow = Promise.withResolvers<void>();
  let latest = [thread("Ada")];
  const page = await openInbox({
    async threads({ search, before }: { search?: string; before?: string }) {
      searches.push(search);
      if (search === "slow") await slow.promise;
      if (search) return { threads: [thread(search)], next_before: null };
      if (before) return { threads: [thread("Ada"), thread("Old")], next_before: null };
      return { threads: latest, next_before: "page 2" };
    },
  });
  await page.getByRole("button", { name: "Load older mail" }).click();
  await page.getByText("About Old").waitFor();
  expect(await page.getByText("About Ada").count()).toBe(1);
  latest = [thread("New"), thread("Ada")];
  await page.getByRole("button", { name: "Check for new mail" }).click();
  await page.getByText("About New").waitFor();
  // The service also fetches emails by itself.
  latest = [thread("Newest"), ...latest];
  await page.evaluate("document.dispatchEvent(new Event('visibilitychange'))");
  await page.getByText("About Newest").waitFor();
  expect(await page.getByText("About Old").count()).toBe(1);

  const search = page.getByPlaceholder("Search mail");
  await search.fill("slow");
  await expect.poll(() => searches).toContain("slow");
  await search.fill(" quick ");
  await page.getByText("About quick").waitFor();
  slow.resolve();
  await page.waitForTimeout(300);
  expect(await page.getByText("About slow").count()).toBe(0);
});
