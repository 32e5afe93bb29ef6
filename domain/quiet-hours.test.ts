import { expect, test } from "vitest";
import { DAYTIME, daytimeFor, mayBeNear, nextChanceFor, openDaytimeFor } from "./quiet-hours.ts";

test.each([
  ["noon in New York", "+12125550100", "2027-03-01T17:00:00Z", "2027-03-01T17:00:00Z"],
  ["5 am in Los Angeles", "+13105550100", "2027-03-01T13:00:00Z", "2027-03-01T16:00:00.000Z"],
  ["9 pm in Toronto", "+14165550100", "2027-03-02T02:00:00Z", "2027-03-02T13:00:00.000Z"],
  ["a code in two zones", "+18505550100", "2027-03-01T13:30:00Z", "2027-03-01T14:00:00.000Z"],
  [
    "the night in which the clocks change",
    "+12125550100",
    "2027-03-14T03:00:00Z",
    "2027-03-14T12:00:00.000Z",
  ],
  ["7 am in London", "+447700900123", "2027-03-01T07:00:00Z", "2027-03-01T08:00:00.000Z"],
  [
    "a toll-free number, by the user's own time",
    "+18005550100",
    "2027-03-01T02:00:00Z",
    "2027-03-01T07:00:00.000Z",
  ],
])("%s", (_, phone, from, at) => {
  expect(daytimeFor(phone, from, "Europe/Paris")).toBe(at);
});

test("a text from New York to a Russian number comes by day in New York and Moscow", () => {
  const from = "2027-03-01T02:00:00Z";
  const time = openDaytimeFor("+79161234567", from, "America/New_York", DAYTIME);
  expect(time).toBe("2027-03-01T13:00:00.000Z");
});

test("a salon in Sydney that closes before London's morning reaches it in London's evening", () => {
  const ask = (start_hour: number, end_hour: number) => {
    const hours = { ...DAYTIME, start_hour, end_hour };
    return nextChanceFor("+447700900123", "2027-03-03T10:00:00Z", "Australia/Sydney", hours);
  };
  expect(ask(9, 19)).toBe("2027-03-03T22:00:00.000Z");
  // These hours are at night in London.
  expect(ask(11, 12)).toBe("2027-03-03T21:00:00.000Z");
});

test("all numbers of Vancouver, Calgary and Winnipeg are near a shop there", () => {
  const near = { "America/Vancouver": 604, "America/Edmonton": 403, "America/Winnipeg": 204 };
  for (const [zone, area] of Object.entries(near)) {
    for (const day of ["2027-01-10", "2027-07-10"]) {
      expect(mayBeNear(`+1${area}5550100`, `${day}T20:00:00Z`, zone), zone).toBe(true);
    }
  }
});

test.each([
  ["the shop's hours, where they are by day there", "+12125550100", 9, 11, "2027-03-01T14:00"],
  ["both", "+13105550100", 9, 17, "2027-03-01T16:00"],
  [
    "the hours by the clock there, where the two never meet",
    "+13105550100",
    9,
    11,
    "2027-03-01T17:00",
  ],
  [
    "daytime alone, where the hours are at night everywhere",
    "+12125550100",
    2,
    4,
    "2027-03-01T13:00",
  ],
])("a text from New York waits for %s", (_, phone, start_hour, end_hour, expected) => {
  const hours = { days: [1, 2, 3, 4, 5], start_hour, end_hour };
  const ask = (from: string) => openDaytimeFor(phone, from, "America/New_York", hours);
  const time = ask("2027-02-28T12:00:00.000Z"); // A Sunday.
  expect(time.slice(0, 16)).toBe(expected);
  expect(ask(time)).toBe(time);
});
