import { expect, test } from "vitest";
import type { SmsThread } from "../../bridge/contract/texts.ts";
import { openPage, type StubApi } from "../testing/browser.ts";

const user = { id: "maya", email: "maya@example.test", onboarding_completed_at: "2026-01-05" };

const thread = (name: string, minute: number): SmsThread => ({
  thread_key: `c:${name}`,
  contact_id: name,
  first_name: name,
  last_name: null,
  avatar_color: null,
  phone: "+14165550111",
  last_body: "Hello",
  last_direction: "inbound",
  last_sent_at: `2026-01-05T09:0${minute}:00.000Z`,
  last_arrival: `2026-01-05T09:0${minute}:00.000Z`,
  unread_count: 0,
  has_inbound: 1,
  is_mass: 0,
});

async function openTexts(threads: () => SmsThread[], sms: StubApi = {}, contact: object = {}) {
  const page = await openPage("", {
    api: {
      auth: { getActiveSession: () => ({ user }) },
      settings: { getAll: () => ({}), get: () => null, set: () => {} },
      contacts: {
        get: (id: string) => ({
          id,
          first_name: "{{cf.secret}}",
          tags: [],
          unsubscribed_channels: [],
          preferred_twilio_number_id: "n2",
          ...contact,
        }),
      },
      twilio: {
        numbers: {
          list: () => [
            { id: "n1", phone_number: "+14165550100", is_default: 1 },
            { id: "n2", phone_number: "+16045550199" },
          ],
        },
      },
      sms: { threads, list: () => [], listScheduled: () => [], pollInbound: () => {}, ...sms },
    },
  });
  const message = page.getByRole("textbox", { name: "Message", exact: true });
  async function show() {
    await page.getByRole("heading", { level: 1 }).waitFor();
    await page.evaluate("location.hash = '#/sms'");
    await message.waitFor();
  }
  await show();
  const open = (name: string) =>
    page.getByRole("listitem").getByText(name, { exact: true }).click();
  return { page, message, open, show };
}

test("an unsent message is kept for its conversation until it is sent", async () => {
  const sent: unknown[][] = [];
  let refusal: Error | null = new Error("They asked for no more texts.");
  const { page, message, open, show } = await openTexts(
    () => [thread("Ada", 2), thread("Bob", 1)],
    {
      send(...text: unknown[]) {
        sent.push(text);
        if (refusal) throw refusal;
        return {};
      },
    },
  );
  // This is the contact's preferred number.
  await page.getByRole("button", { name: "Send from (604) 555-0199" }).waitFor();
  await message.fill("Hi {{first_name|there}}");
  await open("Bob");
  await expect.poll(() => message.inputValue()).toBe("");
  await page.reload();
  await show();
  await open("Ada");
  await page.keyboard.press("Control+Enter");
  await page.getByText("Not sent: They asked for no more texts.").waitFor();
  expect(await message.inputValue()).toBe("Hi {{first_name|there}}");

  refusal = null;
  await page.getByRole("button", { name: "Send", exact: true }).click();
  await expect.poll(() => message.inputValue()).toBe("");
  // The contact's name looks like a merge field, and must not be filled in.
  expect(sent[1]).toEqual(["+14165550111", "Hi {{cf.secret}}", "Ada", "n2", null, []]);

  // The message may have been sent. If it came back into the field, the user would probably send it twice.
  refusal = Object.assign(new Error("Who knows whether it was sent?"), { code: "MAYBE_SENT" });
  await message.fill("Ready on Friday");
  await message.press("Control+Enter");
  await page.getByText(refusal.message, { exact: true }).waitFor();
  await expect.poll(() => message.inputValue()).toBe("");
});

test("an answer isn't sent if a colleague has answered meanwhile, and goes to the number that asked", async () => {
  const sent: unknown[][] = [];
  const text = { status: "sent", twilio_sid: "SM1", sent_at: "2026-01-05T09:00:00.000Z" };
  const second = "+14165550112";
  const texts = [
    { ...text, id: "reminder", direction: "outbound", to_number: "+14165550111", body: "At nine" },
    { ...text, id: "question", direction: "inbound", from_number: second, body: "Are you open?" },
  ];
  const { page, message } = await openTexts(
    () => [thread("Ada", 1)],
    {
      list: () => texts,
      send(...args: unknown[]) {
        sent.push(args.slice(0, 2));
        const id = `own ${sent.length}`;
        texts.unshift({
          ...text,
          id,
          direction: "outbound",
          to_number: second,
          body: `${args[1]}`,
        });
        return { id };
      },
    },
    { phone: "+14165550111", phone_secondary: "(416) 555-0112" },
  );
  await page.getByText("(416) 555-0112").waitFor();
  await message.fill("Yes, from nine");
  const answer = { ...text, id: "colleague", direction: "outbound", to_number: second };
  texts.unshift({ ...answer, body: "No, we are closed" });
  await message.press("Control+Enter");
  await page.getByLabel("Jan 5, 2026").getByText("No, we are closed").waitFor();
  await page.getByText("Not sent: Another text has gone out to them meanwhile.").waitFor();
  expect(await message.inputValue()).toBe("Yes, from nine");
  expect(sent).toEqual([]);

  // The user's own texts don't count, even if the next one is sent before they are shown.
  for (const body of ["Sorry, we are closed", "Until Monday"]) {
    await message.fill(body);
    await message.press("Control+Enter");
    await expect.poll(() => sent.at(-1)).toEqual([second, body]);
    await page.getByRole("button", { name: "Send", exact: true }).waitFor();
  }
});

test("the user can type and send at once, while the conversation still loads", async () => {
  const sent: unknown[] = [];
  let loads = Promise.resolve();
  const { page, message, open } = await openTexts(() => [thread("Ada", 2), thread("Bob", 1)], {
    list: () => loads.then(() => []),
    send(_: string, body: string) {
      sent.push(body);
      return {};
    },
  });
  const { promise, resolve } = Promise.withResolvers<void>();
  loads = promise;
  await open("Bob");
  await page.getByPlaceholder("Message Bob…").waitFor();
  await page.keyboard.type("Yes, from nine");
  expect(await message.inputValue()).toBe("Yes, from nine");
  await page.keyboard.press("Control+Enter");
  resolve();
  await expect.poll(() => sent).toEqual(["Yes, from nine"]);
});

test("a picture that is dropped while a message is sent is kept for the next one", async () => {
  const taken = Promise.withResolvers<object>();
  const { page, message } = await openTexts(() => [thread("Ada", 1)], {
    send: () => taken.promise,
    uploadMedia: () => ({ ok: true, media_id: "m1", size: 1 }),
  });
  await message.fill("On our way");
  await message.press("Control+Enter");
  await page.getByRole("button", { name: "Sending…" }).waitFor();
  const dataTransfer = await page.evaluateHandle(() => {
    const data = new DataTransfer();
    data.items.add(new File(["-"], "door.gif", { type: "image/gif" }));
    return data;
  });
  await message.dispatchEvent("drop", { dataTransfer });
  const picture = page.getByRole("button", { name: "Remove door.gif" });
  await picture.waitFor();
  taken.resolve({});
  await page.getByRole("button", { name: "Send", exact: true }).waitFor();
  expect(await picture.count()).toBe(1);
});

test("a picture that a customer has sent can be saved", async () => {
  const pixel = "data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7";
  const text = { id: "t", direction: "inbound", from_number: "+14165550111", body: "The leak" };
  const media_json = JSON.stringify([{ content_type: "image/gif" }]);
  const { page } = await openTexts(() => [thread("Ada", 1)], {
    list: () => [{ ...text, sent_at: "2026-01-05T09:00:00.000Z", media_json }],
    media: () => pixel,
  });
  await page.getByRole("button", { name: "Picture in the message" }).click();
  const download = page.waitForEvent("download");
  await page.getByRole("button", { name: "Download" }).click();
  expect((await download).suggestedFilename()).toBe("attachment-1.gif");
  await page.getByRole("button", { name: "Close" }).click();
  await page.getByRole("button", { name: "Download" }).waitFor({ state: "detached" });
});

test("a number that texted STOP has a note in place of the composer", async () => {
  const page = await openPage("", {
    api: {
      auth: { getActiveSession: () => ({ user }) },
      settings: { getAll: () => ({}), get: () => null, set: () => {} },
      contacts: {
        get: (id: string) => ({ id, first_name: id, tags: [], unsubscribed_channels: ["sms"] }),
      },
      smsOptOuts: {
        list: () => ({
          optouts: [
            {
              contact_id: "Ada",
              phone_number: "+14165550111",
              source: "stop_keyword",
              opted_out_at: "2026-01-05T12:00:00Z",
            },
          ],
        }),
      },
      twilio: { numbers: { list: () => [{ id: "n1", phone_number: "+14165550100" }] } },
      sms: {
        threads: () => [thread("Ada", 2), { ...thread("Bob", 1), phone: "+14165550122" }],
        list: () => [],
        listScheduled: () => [],
      },
    },
  });
  await page.getByRole("heading", { level: 1 }).waitFor();
  await page.evaluate("location.hash = '#/sms'");
  await page.getByText("Ada texted STOP on Jan 5, 2026.").waitFor();
  const message = page.getByRole("textbox", { name: "Message", exact: true });
  expect(await message.count()).toBe(0);
  // Bob has opted out with another number.
  await page.getByRole("listitem").getByText("Bob", { exact: true }).click();
  await message.waitFor();
});

test("a conversation that opens by itself stays unread until the user clicks or types in it", async () => {
  const read: string[] = [];
  const { page, message, open } = await openTexts(
    () => [thread("Ada", 2), thread("Bob", 1)].map((item) => ({ ...item, unread_count: 1 })),
    {
      markRead: (key: string) => read.push(key),
      list: () => [{ id: "m1", direction: "inbound", to_number: "+14165550100", body: "Hello" }],
    },
  );
  await page.getByRole("heading", { level: 2 }).first().hover();
  await open("Bob");
  await expect.poll(() => new Set(read)).toEqual(new Set(["c:Bob"]));
  await page.evaluate("location.hash = '#/sms'");
  await page.getByRole("region", { name: "Conversation with Ada" }).waitFor();
  expect(read).not.toContain("c:Ada");
  await message.press("H");
  await expect.poll(() => read).toContain("c:Ada");
});

test("a new message in the open conversation is marked as read once the user moves the mouse", async () => {
  const read: string[][] = [];
  let ada = thread("Ada", 2);
  const { page, message, open } = await openTexts(() => [ada], {
    markRead(key: string, knownUntil: string) {
      read.push([key, knownUntil]);
      ada = { ...ada, unread_count: 0 };
    },
  });
  await open("Ada");
  await message.fill("Hello");
  await page.getByRole("button", { name: "New", exact: true }).click();
  await page.getByRole("dialog").waitFor();
  ada = { ...ada, unread_count: 1, last_arrival: "2026-01-05T09:03:00.000Z" };
  await page.evaluate("document.dispatchEvent(new Event('visibilitychange'))");
  const count = page.getByRole("listitem", { includeHidden: true }).getByText("1", { exact: true });
  await count.waitFor();
  // The dialog may cover the new message.
  await page.mouse.move(300, 300);
  await page.keyboard.press("Escape");
  await page.getByRole("dialog").waitFor({ state: "detached" });
  await page.waitForTimeout(500);
  expect(read).toEqual([]);
  await page.mouse.move(310, 300);
  await expect.poll(() => read).toEqual([["c:Ada", ada.last_arrival]]);
});

test("a message that wasn't sent in time shows the reason, and can be sent with one click", async () => {
  const late = { id: "m1", thread_key: "c:Ada", to_number: "+14165550111", body: "In an hour" };
  const texts = ["m1", "m2"].map((id) => ({
    ...late,
    id,
    direction: "outbound",
    status: "scheduled",
    scheduled_send_at: "2026-01-05T09:00:00.000Z",
    created_at: "2026-01-04T09:00:00.000Z",
    error_message: "Halvery wasn't running at its time.",
  }));
  const sent: unknown[] = [];
  const { page } = await openTexts(() => [thread("Ada", 2)], {
    list: () => texts.slice(0, 1),
    listScheduled: () => texts,
    sendNow: (...args: unknown[]) => sent.push(args),
  });
  await page.getByText("Halvery wasn't running at its time.").waitFor();
  await page.getByRole("button", { name: "Send now" }).click();
  await page.getByRole("tab", { name: /Scheduled/ }).click();
  await page.getByText("Not sent in time").first().waitFor();
  await page.getByRole("button", { name: "Send now" }).first().click();
  await expect
    .poll(() => sent)
    .toEqual([
      ["m1", false],
      ["m1", true],
    ]);
});

test("a message in another conversation doesn't replace the open one, and a link waits until its conversation has loaded", async () => {
  let threads = [thread("Ada", 2), thread("Bob", 1)];
  const { page } = await openTexts(() => threads);
  const title = page.getByRole("heading", { level: 2 }).first();
  expect(await title.textContent()).toBe("Ada");
  threads = [thread("Bob", 3), thread("Ada", 2)];
  await page.getByRole("button", { name: "Check for new texts" }).click();
  await expect.poll(() => page.getByRole("listitem").first().textContent()).toContain("Bob");
  expect(await title.textContent()).toBe("Ada");

  await page.evaluate("location.hash = '#/sms?thread=c%3ACleo'");
  threads = [thread("Cleo", 4), ...threads];
  await page.getByRole("button", { name: "Check for new texts" }).click();
  await expect.poll(() => title.textContent()).toBe("Cleo");

  // A link to a number still works after the number has become a contact.
  threads = [...threads, { ...thread("Dan", 0), phone: "+14165550112" }];
  await page.evaluate("location.hash = '#/sms?thread=p%3A%2B14165550112'");
  await page.getByRole("button", { name: "Check for new texts" }).click();
  await expect.poll(() => title.textContent()).toBe("Dan");
});

test("the list can be used with the keyboard, and in a small window no conversation opens by itself", async () => {
  const read: string[] = [];
  let unread_count = 0;
  const { page, open } = await openTexts(
    () => [thread("Ada", 2), thread("Bob", 1)].map((item) => ({ ...item, unread_count })),
    { markRead: (key: string) => read.push(key) },
  );
  await page.getByRole("listitem").first().getByRole("button").focus();
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("Enter");
  const conversation = page.getByRole("region", { name: "Conversation with Bob" });
  await conversation.waitFor();
  await conversation.locator("textarea:focus").waitFor();

  await page.setViewportSize({ width: 500, height: 800 });
  await page.getByRole("button", { name: "All conversations" }).click();
  await page.evaluate("location.hash = '#/sms'");
  unread_count = 1;
  await page.getByRole("button", { name: "Check for new texts" }).click();
  await page.getByRole("tab", { name: "All 2" }).click();
  await page.getByRole("listitem").getByText("1", { exact: true }).first().waitFor();
  expect(read).toEqual([]);
  await open("Bob");
  await conversation.waitFor();
  await expect.poll(() => read).toContain("c:Bob");
  expect(read).not.toContain("c:Ada");
});

test("an unsent new message is kept with its recipient, also if the user opens one to another contact in between", async () => {
  const page = await openPage();
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  const dialog = page.getByRole("dialog");
  const message = dialog.getByRole("textbox", { name: "Message" });
  const choose = async (name: string) => {
    await dialog.getByLabel("Recipient").fill(name);
    await page.keyboard.press("Enter");
    await dialog.getByRole("button", { name: `Remove ${name}` }).waitFor();
  };
  await page.getByText("Customize").waitFor();
  await page.evaluate("location.hash = '#/sms'");
  await press("New");
  await choose("Amara Osei");
  await message.fill("We are closed on");
  await press("Cancel");
  await press("Open contact");
  await press("Text");
  await message.waitFor();
  await press("Cancel");
  await page.evaluate("location.hash = '#/sms'");
  await press("New");
  await dialog.getByRole("button", { name: "Remove Amara Osei" }).waitFor();
  await page.keyboard.type(" Monday");
  expect(await message.inputValue()).toBe("We are closed on Monday");
  await dialog.getByRole("button", { name: "Remove Amara Osei" }).click();
});

test("a message can only be scheduled for the future", async () => {
  const page = await openPage();
  await page.getByText("Customize").waitFor();
  await page.evaluate("location.hash = '#/sms'");
  await page.getByRole("button", { name: "Open contact", exact: true }).click();
  await page.getByRole("button", { name: "Text", exact: true }).click();
  const dialog = page.getByRole("dialog", { name: "New message" });
  const message = dialog.getByRole("textbox", { name: "Message" });
  const when = page.getByRole("combobox", { name: "When" });
  const plan = async (day: string) => {
    await when.fill(day);
    await message.focus();
    return when.inputValue();
  };
  await message.fill("See you tomorrow");
  const send = dialog.getByRole("button", { name: "Send", exact: true });
  await expect.poll(() => send.isEnabled()).toBe(true);
  // The message must not be sent at once.
  expect(await plan("2020-01-02 9am")).toBe("2020-01-02 9am");
  expect(await send.isEnabled()).toBe(false);
  expect(await plan("2999-01-02 9am")).toMatch(/Jan 2, 2999/);
  expect(await plan("2020-01-02 9am")).toBe("2020-01-02 9am");
});

test("earlier messages of a long conversation can be loaded by pressing Enter repeatedly", async () => {
  const texts = Array.from({ length: 500 }, (_, i) => ({
    id: `t${i}`,
    body: `Text ${i}`,
    direction: "inbound",
    status: "read",
    sent_at: new Date(Date.UTC(2026, 0, 5, 9) - i * 60_000).toISOString(),
    created_at: "2026-01-05T09:00:00.000Z",
  }));
  const { page } = await openTexts(() => [thread("Ada", 2)], {
    list: ({ limit }: { limit: number }) => texts.slice(0, limit),
  });
  await page.getByRole("button", { name: "Show earlier texts" }).focus();
  for (const oldest of [199, 399, 499]) {
    await page.getByText(`Text ${oldest}`, { exact: true }).waitFor();
    expect(await page.getByText(`Text ${oldest + 1}`, { exact: true }).count()).toBe(0);
    await page.keyboard.press("Enter");
  }
});
