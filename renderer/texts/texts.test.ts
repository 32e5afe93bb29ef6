import { expect, test } from "vitest";
import type { SmsThread } from "../../bridge/contract/texts.ts";
import { priceText } from "../phone/settings/buy-dialog.tsx";
import { costInDollars, minutesFor } from "./bulk/estimate.ts";
import { groupMessagesByDay } from "./conversation/days.ts";
import { deliveryOf } from "./conversation/delivery.ts";
import { attachmentName, parseMediaList } from "./conversation/media.tsx";
import { threadsIn } from "./list/tabs.ts";
import { isNorthAmerican } from "./pictures/country.ts";
import { MMS_MAX_TOTAL_BYTES, pictureLimit } from "./pictures/prepare.ts";

const NOON = new Date(2026, 4, 15, 12).toISOString();
const text = {
  direction: "outbound" as const,
  status: "sent" as const,
  twilio_sid: "SM1",
  sent_at: NOON,
  scheduled_send_at: null,
  error_code: null,
  error_message: null,
};

test.each([
  [{}, "sent", "Sent · 12:00 PM"],
  [{ status: "delivered" }, "sent", "Delivered · 12:00 PM"],
  [{ direction: "inbound", status: null, twilio_sid: null }, "theirs", "12:00 PM"],
  // This message will still be sent. The user must not think that it has to be sent again.
  [{ status: "queued", twilio_sid: null }, "waiting", "Sending… · 12:00 PM"],
  [
    { status: "scheduled", twilio_sid: null, scheduled_send_at: NOON },
    "waiting",
    "Scheduled · Fri, May 15, 12:00 PM",
  ],
  [
    { status: "scheduled", scheduled_send_at: NOON, error_message: "Too late" },
    "failed",
    "Not sent · was due Fri, May 15, 12:00 PM",
  ],
  [{ status: "undelivered" }, "failed", "Not delivered · 12:00 PM"],
  [{ status: "failed", problem_code: "MAYBE_SENT" }, "failed", "May not have been sent · 12:00 PM"],
  [{ status: "local", twilio_sid: null }, "local", "12:00 PM"],
  [{ twilio_sid: "" }, "local", "12:00 PM"],
])("a text with %j looks %s", (fields, look, line) => {
  expect(deliveryOf({ ...text, ...fields } as typeof text)).toMatchObject({ look, line });
});

test("days begin at midnight, and last week's have a date", () => {
  const now = new Date(2026, 4, 14, 9);
  const at = (day: number, hour: number) => ({
    sent_at: new Date(2026, 4, day, hour).toISOString(),
  });
  const days = groupMessagesByDay([at(8, 9), at(11, 9), at(13, 23), at(14, 0), at(14, 8)], now);
  expect(days.map(({ label, messages }) => [label, messages.length])).toEqual([
    ["May 8, 2026", 1],
    ["Monday", 1],
    ["Yesterday", 1],
    ["Today", 2],
  ]);
});

test.each([
  ["", 2],
  ["(416) 555-01", 1],
  ["ada r", 1],
  ["(", 0],
])("a search for %j finds %i conversations", (search, count) => {
  const thread = { has_inbound: 1, is_mass: 0, last_body: "Hello" };
  const threads = [
    { ...thread, first_name: "Ada", last_name: "Reyes", phone: "+14165550111" },
    { ...thread, first_name: null, last_name: null, phone: null },
  ] as SmsThread[];
  expect(threadsIn(threads, "all", search)).toHaveLength(count);
});

test("the cost and the duration of a bulk text are estimated", () => {
  expect(costInDollars("x".repeat(161), 3)).toBe("$0.05");
  expect(costInDollars("Hello", 500)).toBe("$4.15");
  expect([1, 60, 61, 500].map(minutesFor)).toEqual([1, 1, 2, 9]);
});

test("a message takes three pictures, and only between numbers in the US and Canada", () => {
  const numbers = ["+1 604 555 0100", "604 555 0100", "00 1 604 555 0100", "+44 7700 900123"];
  expect(numbers.map(isNorthAmerican)).toEqual([true, true, true, false]);
  expect(pictureLimit([1, 1], MMS_MAX_TOTAL_BYTES - 2)).toBeNull();
  expect(pictureLimit([1, 1], MMS_MAX_TOTAL_BYTES - 1)).toMatch("add up to 5 MB");
  expect(pictureLimit([1, 1, 1], 1)).toMatch("at most 3");
});

test("attachments are named by their type", () => {
  const [picture, other] = parseMediaList('[{"content_type":"image/HEIC"},{}]');
  expect(picture && attachmentName(picture)).toBe("attachment-1.heic");
  expect(other && attachmentName(other)).toBe("attachment-2.bin");
  expect(parseMediaList('{"content_type":"image/png"}')).toEqual([]);
  expect(parseMediaList("[{")).toEqual([]);
});

test.each([
  [{ amount: "1.15", currency: "USD" }, "$1.15 USD a month"],
  [{ amount: "0.9", currency: "EUR" }, "0.9 EUR a month"],
  [{ amount: "1.15001", currency: "USD" }, null],
  [undefined, null],
])("a price of %j is shown as %s", (price, text) => {
  expect(priceText(price)).toBe(text);
});
