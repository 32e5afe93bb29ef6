import { expect, test } from "vitest";
import { rememberLocation } from "../../api/whole-days.ts";
import { fieldsOf, nextOverride, problemOf, valuesOf, withName } from "./values.ts";

const blank = valuesOf(null);
const ready = { ...blank, name: " Call ", slug: "call" };

test("a new type uses the time zone of the shop, not of the computer", () => {
  rememberLocation({ timezone: "Asia/Tokyo" });
  expect(valuesOf(null).availability.timezone).toBe("Asia/Tokyo");
});

test.each([
  ["30-minute consultation!", "30-minute-consultation"],
  ["Café résumé", "cafe-resume"],
  ["?!", ""],
  ["A name that is much longer than a slug may be", "a-name-that-is-much-longer-than-"],
])(
  "the slug follows the name %j while it is typed, until the user changes the slug",
  (name, slug) => {
    const typed = [...name].reduce((values, _, i) => withName(values, name.slice(0, i + 1)), blank);
    expect(typed.slug).toBe(slug);
    expect(withName({ ...typed, slug: "mine", slugIsOwn: true }, "Other").slug).toBe("mine");
  },
);

test.each([
  ["7", 7],
  ["600", 480],
  ["47.6", 48],
  ["2", 5],
  ["0", 30],
  ["-5", 30],
  ["", 30],
  ["long", 30],
])("a length typed as %j is saved as %i", (customLength, minutes) => {
  expect(fieldsOf({ ...ready, customLength }).duration_min).toBe(minutes);
});

test("the first problem of the form is returned", () => {
  const { availability } = ready;
  const question = { type: "text", required: false } as const;
  expect(
    [
      blank,
      { ...ready, slug: "-a" },
      { ...ready, availability: { ...availability, days: [] } },
      { ...ready, availability: { ...availability, extra_windows: [{ start: "09:00", end: "" }] } },
      {
        ...ready,
        availability: {
          ...availability,
          overrides: [{ date: "2027-01-02" }, { date: "2027-01-02", start: "09:00" }],
        },
      },
      {
        ...ready,
        intake_questions: [
          { ...question, label: "Budget?" },
          { ...question, label: "budget? " },
        ],
      },
      ready,
    ].map(problemOf),
  ).toEqual([
    "Name is required.",
    "Slug must be 1-32 lowercase letters/numbers/dashes.",
    "Pick at least one available day.",
    "Give each extra block of hours a start and an end.",
    "2027-01-02 is listed twice.",
    expect.stringContaining('Two questions say "budget?".'),
    undefined,
  ]);
});

test("a location with a new link for each booking has no details", () => {
  const there = { ...ready, location_type: "in-person", location: " 1 Main St " } as const;
  expect(fieldsOf(there).location).toBe("1 Main St");
  expect(fieldsOf({ ...there, location_type: "zoom" }).location).toBeNull();
});

test("a new date is the day after the last one, even when the clocks change, and never in the past", () => {
  expect(nextOverride([{ date: "2027-03-13" }], "2027-03-01")).toEqual({ date: "2027-03-14" });
  expect(nextOverride([{ date: "2026-01-01" }], "2027-02-28")).toEqual({ date: "2027-03-01" });
});
