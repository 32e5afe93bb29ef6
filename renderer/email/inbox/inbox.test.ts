import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { EmailMessage, EmailThread } from "../../../bridge/contract/email.ts";
import { MINUTE_MS } from "../../../domain/durations.ts";
import { peopleIn } from "../message/addresses.ts";
import { startInboxAutoSync } from "./auto-sync.ts";
import {
  forwardOptions,
  messageToAnswer,
  replyOptions,
  replyRecipientName,
} from "./compose-options.ts";
import { countBeside, type FolderView, INBOX_FOLDERS, threadsIn } from "./folders.ts";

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

test("unreachable mailboxes are checked less and less often, and never while the inbox is hidden", async () => {
  const checks: number[] = [];
  let isFine = false;
  const sync = async () => {
    checks.push(Date.now());
    if (!isFine) throw new Error("away");
    return true;
  };
  const stop = startInboxAutoSync({ sync, onSynced: () => {} });
  await vi.advanceTimersByTimeAsync(100 * MINUTE_MS);
  isFine = true;
  await vi.advanceTimersByTimeAsync(20 * MINUTE_MS);
  const waits = checks.slice(1).map((time, i) => (time - (checks[i] ?? 0)) / MINUTE_MS);
  expect(waits).toEqual([10, 20, 40, 40, 5, 5]);

  Object.assign(document, { hidden: true });
  const { length } = checks;
  await vi.advanceTimersByTimeAsync(30 * MINUTE_MS);
  expect(checks.length).toBe(length);
  Object.assign(document, { hidden: false });
  document.dispatchEvent(new Event("visibilitychange"));
  expect(checks.length).toBe(length + 1);
  stop();

  // An inbox that is opened again half a minute later doesn't check at once.
  await vi.advanceTimersByTimeAsync(MINUTE_MS / 2);
  const stopAgain = startInboxAutoSync({ sync, onSynced: () => {} });
  expect(checks.length).toBe(length + 1);
  await vi.advanceTimersByTimeAsync(5 * MINUTE_MS);
  expect(checks.length).toBe(length + 2);
  stopAgain();
});

test.each<[string, Partial<EmailThread>, FolderView[], FolderView[]]>([
  ["a received email", {}, ["all"], []],
  ["a sent email without a reply", { direction: "outbound", folder: "sent" }, ["sent"], []],
  ["a sent email with a reply", { direction: "outbound", message_count: 2 }, ["all", "sent"], []],
  ["an archived unread email", { folder: "archive", unread_count: 1 }, ["archive"], ["unread"]],
  [
    "a scheduled email",
    { folder: "scheduled", direction: "outbound" },
    ["scheduled"],
    ["scheduled"],
  ],
  ["a failed email", { folder: "outbox-failed", direction: "outbound" }, ["scheduled"], []],
])("%s is shown in the right views", (_, fields, views, counts) => {
  const thread = { folder: "inbox", direction: "inbound", message_count: 1, unread_count: 0 };
  const threads = [{ ...thread, ...fields } as EmailThread];
  const ids = INBOX_FOLDERS.map(({ id }) => id);
  expect(ids.filter((view) => threadsIn(threads, view).length > 0)).toEqual(views);
  expect(ids.filter((view) => countBeside(threads, view) > 0)).toEqual(counts);
});

const received = {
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
])(
  "replying to %j and forwarding it gives the right subjects",
  async (subject, replied, forwarded) => {
    expect(replyOptions([{ ...received, subject }], false, []).initialSubject).toBe(replied);
    expect((await forwardOptions({ ...received, subject })).initialSubject).toBe(forwarded);
  },
);

test("a reply goes to the person who wrote, not to somebody whom the user has asked since", () => {
  const ada = { ...received, from_name: "Ada Lovelace" };
  const sent = (to: string): EmailMessage => ({
    ...received,
    direction: "outbound",
    from_address: "maya@shop.test",
    from_name: "Maya",
    to_addresses: JSON.stringify([to]),
  });
  const withQuestion = [ada, sent("supplier@example.test")];
  expect([messageToAnswer(withQuestion), replyRecipientName(withQuestion)]).toEqual([
    ada,
    "Ada Lovelace",
  ]);
  const again = [ada, sent("Ada@example.test")];
  expect([messageToAnswer(again), replyRecipientName(again)]).toEqual([again[1], "Ada Lovelace"]);
  const first = [sent("new@example.test")];
  expect([messageToAnswer(first), replyRecipientName(first)]).toEqual([
    first[0],
    "new@example.test",
  ]);

  const bounce = { ...received, from_address: "MAILER-DAEMON@mail.test" };
  expect([messageToAnswer([ada, bounce]), messageToAnswer([bounce])]).toEqual([ada, bounce]);
});

test("the tooltip of an email names everybody who got it", () => {
  const cc_addresses = '[{"email":"cleo@example.test"}]';
  expect(peopleIn({ ...received, cc_addresses })).toBe(
    "From: ada@example.test\nTo: maya@shop.test, bob@example.test\nCc: cleo@example.test",
  );
});

test("replying to one's own email writes to the same people again", () => {
  const own = {
    ...received,
    direction: "outbound" as const,
    cc_addresses: '["Cleo@example.test"]',
  };
  expect(replyOptions([own], true, ["MAYA@shop.test"])).toMatchObject({
    initialTo: "maya@shop.test, bob@example.test",
    initialCc: "Cleo@example.test",
  });
});
