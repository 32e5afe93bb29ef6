import { expect, test } from "vitest";
import type { CallRecord } from "../../domain/api/phone/calls.ts";
import { openPage, type StubApi } from "../testing/browser.ts";
import { fakeExchange } from "./softphone/testing.ts";

const ADA = "+14165550111";
const BOB = "+14165550122";
const user = { id: "maya", email: "maya@example.test", onboarding_completed_at: "2026-01-05" };

const names: Record<string, string> = { [ADA.slice(1)]: "Ada", [BOB.slice(1)]: "Bob" };

async function openPhone(voice: StubApi = {}, more: StubApi = {}) {
  const page = await openPage("", {
    api: {
      auth: { getActiveSession: () => ({ user }) },
      settings: { getAll: () => ({}), get: () => null, set: () => {} },
      contacts: {
        findDuplicates: ({ phone }: { phone: string }) =>
          names[phone] ? [{ id: names[phone], first_name: names[phone], last_name: "Reyes" }] : [],
      },
      twilio: {
        numbers: { list: () => [{ id: "n1", phone_number: "+14165550100", is_default: 1 }] },
      },
      voicemailDrops: { list: () => ({ ok: true, drops: [] }) },
      voice: {
        getToken: () => ({ token: "a.b.c", identity: "maya" }),
        prepareCall: (to: string, from: string) => ({ to: `+1${to}`, from }),
        refreshCalls: () => ({ changed: 0 }),
        recentCalls: () => [],
        holdStatus: () => ({ ok: true, waiting: true }),
        held: () => [],
        ...voice,
      },
      ...more,
    },
  });
  const exchange = await fakeExchange(page);
  await page.getByText("Customize").waitFor();
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  const isReady = () => page.getByTitle("Phone ready").waitFor();
  return { page, exchange, press, isReady };
}

test("a caller is shown by name, and can be put on hold and resumed while another one calls", async () => {
  const held: string[] = [];
  const { page, exchange, press, isReady } = await openPhone({
    hold(sid: string) {
      held.push(sid);
      return { ok: true, hold_id: `H${held.length}`, max_hold_seconds: 1800 };
    },
  });
  await isReady();
  await exchange.dial(ADA);
  await page.getByRole("dialog", { name: "Incoming call" }).getByText("Ada Reyes").waitFor();
  // A key press must not answer the call, because the user may have been typing.
  await page.keyboard.press("Enter");
  await press("Answer");
  await page.getByText("Connected").waitFor();
  // The phone has the focus, so that it can be used with the keyboard.
  await expect.poll(() => page.evaluate("document.activeElement.ariaLabel")).toBe("Phone");
  await page.keyboard.press("5");
  await expect.poll(() => page.evaluate("heardKey")).toBe("5");
  await press("Hold");
  await page.getByText(/^On hold 0:/).waitFor();

  await exchange.dial(BOB);
  await press("Answer");
  await page.getByText("Bob Reyes").waitFor();
  await press("Hold");
  await expect.poll(() => page.getByText(/^On hold 0:/).count()).toBe(2);
  expect(new Set(held).size).toBe(2);

  await page.getByRole("listitem").filter({ hasText: "Ada" }).getByText("Resume").click();
  await page.getByText("Connected").waitFor();
  expect(exchange.placed).toEqual([{ To: "hold:H1" }]);
  exchange.hangUp();
  await page.getByText("Bob Reyes").waitFor();
  expect(await page.getByText("Ada Reyes").count()).toBe(0);
});

test("if two people call at once, each can be answered", async () => {
  const { page, exchange, press, isReady } = await openPhone();
  await isReady();
  const ringing = page.getByRole("dialog", { name: "Incoming call" });
  const ringsFor = (name: string) => ringing.getByText(`${name} Reyes`).waitFor();
  await exchange.dial(ADA);
  await ringsFor("Ada");
  await exchange.dial(BOB);
  await ringsFor("Bob");
  exchange.giveUp();
  await ringsFor("Ada");
  await exchange.dial(BOB);
  await ringsFor("Bob");
  await press("Answer");
  await page.getByText("Connected").waitFor();
  await press("End");
  await ringsFor("Ada");
  await press("Decline");
  await isReady();
});

test("an incoming call disappears if its connection is lost, and calls on hold are loaded from the service", async () => {
  const since = new Date().toISOString();
  const { page, exchange, isReady } = await openPhone({
    held: () => [{ hold_id: "H1", phone_number: BOB, since, max_hold_seconds: 1800 }],
  });
  await isReady();
  await page.getByText("Bob Reyes").waitFor();
  const ringing = page.getByRole("dialog", { name: "Incoming call" });
  await exchange.dial(ADA);
  await ringing.waitFor();
  await exchange.cutOff();
  await ringing.waitFor({ state: "detached" });
  await isReady();
  // Ada hangs up before the page handles her call.
  await exchange.dial(ADA, { isGone: true });
  await exchange.dial(BOB);
  await ringing.getByText("Bob Reyes").waitFor();
});

test("typing into the phone doesn't change the field of an open dialog", async () => {
  const drops = [{ id: "d1", name: "Hello", has_audio: false }];
  const { page, exchange, press, isReady } = await openPhone(
    { getMobileFallback: () => null, getIlvyDefaultVoicemailDrop: () => null },
    { voicemailDrops: { list: () => ({ ok: true, drops }) } },
  );
  await isReady();
  await page.evaluate("location.hash = '#/settings/voicemailDrops'");
  await press("Record by phone");
  const field = page.getByLabel("Your phone");
  await field.fill("905");
  await exchange.dial(ADA);
  await press("Answer");
  await press("Transfer");
  await page.keyboard.type("416");
  expect(await page.getByLabel("Number to transfer to").inputValue()).toBe("416");
  expect(await field.inputValue()).toBe("905");
});

test("the phone is ready once an account is connected, and again after a network failure", async () => {
  let refusal: object | null = { code: "VOICE_NOT_SET_UP", message: "None of your numbers yet." };
  const { page, exchange, isReady } = await openPhone({
    getToken() {
      if (refusal) throw Object.assign(new Error(), refusal);
      return { token: "a.b.c", identity: "maya" };
    },
  });
  await page.evaluate("location.hash = '#/phone'");
  await page.getByRole("button", { name: "New call" }).click();
  await page.getByText("None of your numbers yet.").waitFor();
  await page.keyboard.press("Escape");
  refusal = null;
  await page.evaluate("dispatchEvent(new Event('halvery:twilio-numbers-reload'))");
  await isReady();
  await exchange.cutOff();
  await page.getByTitle("Phone ready").waitFor({ state: "detached" });
  await isReady();
});

test("Enter chooses a match for the whole name, even if matches for its first letter are still shown", async () => {
  const named = (first_name: string, phone: string) => ({ id: first_name, first_name, phone });
  const people = [named("Barbara", ADA), named("Bob", BOB)];
  const { page, press, isReady } = await openPhone(
    {},
    {
      contacts: {
        findDuplicates: () => [],
        pick: (text: string) => people.filter((person) => person.first_name.startsWith(text)),
      },
    },
  );
  await isReady();
  await page.evaluate("location.hash = '#/phone'");
  await press("New call");
  const entry = page.getByLabel("Name or phone number");
  await entry.fill("B");
  await page.getByText("2 matches").waitFor();
  await entry.fill("Bob");
  await entry.press("Enter");
  await expect.poll(() => entry.inputValue()).toBe("(416) 555-0122");
});

test("pressing Enter twice places one call, and the user sees why a call failed", async () => {
  let isPrepared = Promise.resolve();
  const { page, exchange, press, isReady } = await openPhone({
    async prepareCall(to: string, from: string) {
      await isPrepared;
      return { to: `+1${to}`, from };
    },
    recentCalls: () => [
      { id: "c", direction: "outbound", status: "busy", to_number: ADA, contact_name: "" },
    ],
  });
  await isReady();
  await page.evaluate("location.hash = '#/phone'");
  await page.evaluate("microphone = navigator.mediaDevices.getUserMedia");
  await page.evaluate(
    "navigator.mediaDevices.getUserMedia = async () => { throw new DOMException('', 'NotFoundError') }",
  );
  await press("New call");
  await page.getByLabel("Name or phone number").fill("4165550111");
  await page.keyboard.press("Enter");
  await page.getByText(/^No microphone was found/).waitFor();
  await page.evaluate("navigator.mediaDevices.getUserMedia = microphone");

  exchange.answers = false;
  await press("New call");
  await page.getByLabel("Name or phone number").fill("4165550111");
  const { promise, resolve: prepare } = Promise.withResolvers<void>();
  isPrepared = promise;
  await page.keyboard.press("Enter");
  await page.keyboard.press("Enter");
  prepare();
  await page.getByText("The line is busy.").waitFor();
  expect(exchange.placed).toEqual([{ To: ADA, from: "+14165550100" }]);
});

test("the recording that was clicked last plays, even if another one loads later, and pauses when the phone rings", async () => {
  const call = (id: string): Partial<CallRecord> => ({
    id,
    contact_name: id,
    direction: "inbound",
    status: "voicemail",
    from_number: ADA,
    started_at: "2026-01-05T09:00:00Z",
    recording_url: "there",
    voicemail_read_at: null,
  });
  const read: string[] = [];
  const replies = new Map<string, (bytes: number[]) => void>();
  const { page, exchange, press, isReady } = await openPhone(
    {
      callsPage: () => ({ calls: [call("Ada"), call("Bob")], total: 2, has_more: false }),
    },
    {
      voicemail: {
        recording: (id: string) => new Promise((resolve) => replies.set(id, resolve)),
        markRead: (id: string) => void read.push(id),
      },
    },
  );
  await isReady();
  // The reply of a stub arrives as a plain array.
  await page.evaluate(`{
    const { recording } = api.voicemail;
    api.voicemail.recording = async (id) => new Uint8Array(await recording(id));
    location.hash = "#/phone";
  }`);
  const play = (name: string) =>
    page.getByRole("article", { name }).getByRole("button", { name: /^(Play|Pause) / });
  await play("Ada").click();
  await play("Bob").click();
  await expect.poll(() => replies.size).toBe(2);
  replies.get("Bob")?.(silence());
  replies.get("Ada")?.(silence());
  await expect.poll(() => read).toEqual(["Bob"]);
  expect(await play("Ada").getAttribute("title")).toBe("Play voicemail");
  expect(await play("Bob").getAttribute("title")).toBe("Pause voicemail");
  await exchange.dial(ADA);
  await press("Decline");
  expect(await play("Bob").getAttribute("title")).toBe("Play voicemail");
});

test("the list keeps its scroll position when a call ends, and new recordings appear by themselves", async () => {
  const call = (n: number) => ({
    id: `c${n}`,
    contact_name: `Caller ${n}`,
    direction: "inbound",
    status: "voicemail",
    from_number: ADA,
    started_at: "2026-01-05T09:00:00Z",
    recording_url: null as string | null,
  });
  const log = Array.from({ length: 500 }, (_, n) => call(n));
  const { page, exchange, press, isReady } = await openPhone({
    callsPage: ({ limit = 0, offset = 0 }) => ({
      calls: log.slice(offset, offset + limit),
      total: log.length,
      has_more: offset + limit < log.length,
    }),
  });
  await isReady();
  await page.evaluate("location.hash = '#/phone'");
  const last = page.getByRole("article", { name: "Caller 499" });
  await expect
    .poll(async () => {
      await page.getByRole("article").last().scrollIntoViewIfNeeded();
      return last.count();
    })
    .toBe(1);

  log.unshift(call(500));
  await exchange.dial(ADA);
  await press("Answer");
  await press("End");
  await page.getByText("Last 200 calls of 501").waitFor();
  expect(await last.isVisible()).toBe(true);

  Object.assign(log[0] ?? {}, { recording_url: "there" });
  await page.evaluate("document.dispatchEvent(new Event('visibilitychange'))");
  await page.getByRole("list", { name: "Calls" }).evaluate((list) => {
    list.parentElement?.scrollTo(0, 0);
  });
  await page.getByRole("button", { name: "Play voicemail" }).waitFor();
});

function silence(): number[] {
  const size = 80_000;
  const file = Buffer.alloc(44 + size, 128);
  const head = [0x46464952, 36 + size, 0x45564157, 0x20746d66, 16, 0x10001, 8_000, 8_000, 0x80001];
  for (const [i, word] of [...head, 0x61746164, size].entries()) file.writeUInt32LE(word, 4 * i);
  return [...file];
}
