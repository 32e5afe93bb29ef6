import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { EmailMessage, EmailThread } from "../../../bridge/contract/email.ts";
import { MINUTE_MS } from "../../../domain/durations.ts";
import { startInboxAutoSync } from "./auto-sync.ts";
import { countBeside, type FolderView, INBOX_FOLDERS, threadsIn } from "./folders.ts";
import { answeredName, answeredOf, forward, replyTo } from "./letters.ts";

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("document", Object.assign(new EventTarget(), { hidden: false }));
  const email = { messageBody: async () => ({ body_html: null }) };
  vi.stubGlobal("window", { api: { email } });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("mailboxes that can't be reached are asked ever more rarely, and by nobody who doesn't look", async () => {
  const asked: number[] = [];
  let isFine = false;
  const sync = async () => {
    asked.push(Date.now());
    if (!isFine) throw new Error("away");
    return true;
  };
  const stop = startInboxAutoSync({ sync, onSynced: () => {} });
  await vi.advanceTimersByTimeAsync(100 * MINUTE_MS);
  isFine = true;
  await vi.advanceTimersByTimeAsync(20 * MINUTE_MS);
  const waits = asked.slice(1).map((at, index) => (at - (asked[index] ?? 0)) / MINUTE_MS);
  expect(waits).toEqual([10, 20, 40, 40, 5, 5]);

  Object.assign(document, { hidden: true });
  const { length } = asked;
  await vi.advanceTimersByTimeAsync(30 * MINUTE_MS);
  expect(asked.length).toBe(length);
  Object.assign(document, { hidden: false });
  document.dispatchEvent(new Event("visibilitychange"));
  expect(asked.length).toBe(length + 1);
  stop();

  // Opened again half a minute later, the inbox waits for its turn.
  await vi.advanceTimersByTimeAsync(MINUTE_MS / 2);
  const stopAgain = startInboxAutoSync({ sync, onSynced: () => {} });
  expect(asked.length).toBe(length + 1);
  await vi.advanceTimersByTimeAsync(5 * MINUTE_MS);
  expect(asked.length).toBe(length + 2);
  stopAgain();
});

test.each<[string, Partial<EmailThread>, FolderView[], FolderView[]]>([
  ["a letter", {}, ["all"], []],
  ["an unanswered one of ours", { direction: "outbound", folder: "sent" }, ["sent"], []],
  ["one that was answered", { direction: "outbound", message_count: 2 }, ["all", "sent"], []],
  ["an archived unread one", { folder: "archive", unread_count: 1 }, ["archive"], ["unread"]],
  ["a waiting one", { folder: "scheduled", direction: "outbound" }, ["scheduled"], ["scheduled"]],
  ["a failed one", { folder: "outbox-failed", direction: "outbound" }, ["scheduled"], []],
])("%s stands where one looks for it", (_, fields, views, counts) => {
  const thread = { folder: "inbox", direction: "inbound", message_count: 1, unread_count: 0 };
  const threads = [{ ...thread, ...fields } as EmailThread];
  const ids = INBOX_FOLDERS.map(({ id }) => id);
  expect(ids.filter((view) => threadsIn(threads, view).length > 0)).toEqual(views);
  expect(ids.filter((view) => countBeside(threads, view) > 0)).toEqual(counts);
});

const letter = {
  direction: "inbound",
  from_address: "ada@example.test",
  to_addresses: '["maya@shop.test", "bob@example.test"]',
  cc_addresses: null,
  reply_to: null,
  subject: null,
  body_text: "Hello",
  received_at: "2026-01-05T09:00:00.000Z",
} as EmailMessage;

test.each([
  [null, "Re:", "Fwd:"],
  ["Re: Stairs", "Re: Stairs", "Fwd: Re: Stairs"],
  ["RE: Stairs", "Re: RE: Stairs", "Fwd: RE: Stairs"],
  ["FWD: Stairs", "Re: FWD: Stairs", "FWD: Stairs"],
])("what answers and forwards %j is called", async (subject, answer, forwarded) => {
  expect(replyTo({ ...letter, subject }, false, []).initialSubject).toBe(answer);
  expect((await forward({ ...letter, subject })).initialSubject).toBe(forwarded);
});

test("an answer goes to who wrote here, not to whom the question was passed on", () => {
  const ada = { ...letter, from_name: "Ada Lovelace" };
  const sent = (to: string): EmailMessage => ({
    ...letter,
    direction: "outbound",
    from_address: "maya@shop.test",
    from_name: "Maya",
    to_addresses: JSON.stringify([to]),
  });
  const passedOn = [ada, sent("supplier@example.test")];
  expect([answeredOf(passedOn), answeredName(passedOn)]).toEqual([ada, "Ada Lovelace"]);
  const again = [ada, sent("Ada@example.test")];
  expect([answeredOf(again), answeredName(again)]).toEqual([again[1], "Ada Lovelace"]);
  const first = [sent("new@example.test")];
  expect([answeredOf(first), answeredName(first)]).toEqual([first[0], "new@example.test"]);
});

test("to answer one's own letter is to write to the same people again", () => {
  const own = { ...letter, direction: "outbound" as const, cc_addresses: '["Cleo@example.test"]' };
  expect(replyTo(own, true, ["MAYA@shop.test"])).toMatchObject({
    initialTo: "maya@shop.test, bob@example.test",
    initialCc: "Cleo@example.test",
  });
});
