import { expect, test } from "vitest";
import type { AudienceFilter } from "../../../domain/api/campaigns/audience.ts";
import { audienceSummary, nextIssueName, scheduledTimeText } from "./words.ts";

const tag = (value: string) => ({ type: "tag", value }) as const;

test.each<[AudienceFilter | null, string | null]>([
  [null, null],
  [{ all: [] }, null],
  [{ all: [], include_contacts: ["a"] }, "1 chosen contact"],
  [{ all: [{ type: "all_contacts" }], include_contacts: ["a", "b"] }, "All contacts + 2 chosen"],
  [{ all: [{ type: "status", value: ["a", "b", "c"] }] }, "3 statuses"],
  [{ any: [tag("a"), tag("b")] }, "2 tags"],
  [{ all: [{ type: "status", value: ["a"] }], any: [tag("a")] }, "2 rules"],
])("%j reads %s", (filter, words) => expect(audienceSummary(filter)).toBe(words));

test("the name of the next issue ends with the present month", () => {
  const july = new Date(2026, 6, 9);
  const cases = {
    "Market update — June 2025": "Market update",
    "Market update - 2025 june": "Market update",
    "Market update (copy)": "Market update",
    "Market update — 2025": "Market update — 2025",
    "Market-update": "Market-update",
    "A — B — May": "A — B",
  };
  for (const [name, base] of Object.entries(cases)) {
    expect(nextIssueName(name, july)).toBe(`${base} — July 2026`);
  }
});

test("a time within a week is shown with its weekday, any other with its date", () => {
  const now = new Date(2026, 6, 9, 12).getTime();
  const textFor = (...date: [number, number, number]) =>
    scheduledTimeText(new Date(...date, 9).toISOString(), now).replace(/\s/g, " ");
  expect(textFor(2026, 6, 10)).toBe("9:00 AM Fri");
  expect(textFor(2026, 6, 17)).toBe("Jul 17, 9:00 AM");
  expect(textFor(2025, 6, 8)).toBe("Jul 8, 2025, 9:00 AM");
});
