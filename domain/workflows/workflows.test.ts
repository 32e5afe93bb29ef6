import { describe, expect, test } from "vitest";
import type { ComparisonOp, ScheduleConfig } from "../api/workflows.ts";
import { fillEmailHtml } from "../email-design/merge.ts";
import { fillTemplateVariables } from "../placeholders.ts";
import { conditionHolds } from "./conditions.ts";
import { evaluateMapping, listPayloadPaths, readPayloadPath } from "./mapping.ts";
import { nextFire, validateScheduleConfig } from "./schedule.ts";
import { formatEventName } from "./triggers.ts";
import { type RunValues, templateOptionsOf } from "./variables.ts";
import { formatDelaySeconds, splitDelaySeconds } from "./waits.ts";

const NOW = Date.parse("2026-06-15T12:00:00Z");

const values: RunValues = {
  entity: { title: "Roof", value_cents: 600_000, tags: ["VIP", "Lead"], since: "2026-06-01" },
  contact: { first_name: "Ada", last_contacted_at: null, cf: { due: "2026-07-01" } },
  trigger: {
    event: "deal.stage_changed",
    entity_type: "deal",
    entity_id: "d1",
    payload: {
      is_won: true,
      "your-name": "<b>Jo</b>",
      total: { minor: 120_050, display: "1,200.50" },
    },
  },
  steps: { s1: { output: { moved: false } } },
};

const conditions: [field: string, op: ComparisonOp, value: string | boolean, holds: boolean][] = [
  ["entity.title", "equals", " ROOF ", true],
  ["title", "not_equals", "roof", false],
  ["title", "contains", "oo", true],
  ["title", "not_contains", "oo", false],
  ["title", "starts_with", "RO", true],
  ["title", "ends_with", "x", false],
  ["trigger.payload.is_won", "equals", "true", true],
  ["trigger.payload.is_won", "equals", true, true],
  ["steps.s1.output.moved", "is_set", "", true],
  ["entity.constructor", "is_empty", "", true],
  ["entity.tags", "includes_tag", "vip", true],
  ["entity.tags", "includes_tag", "vi", false],
  // Deals have no first name, but their contact has.
  ["entity.first_name", "equals", "Ada", true],
  ["entity.value_cents", "greater_than", "500000", true],
  ["entity.value_cents", "less_or_equal", "600000", true],
  ["entity.value_cents", "less_than", "", false],
  ["trigger.payload.total", "greater_than", "1,200", true],
  ["entity.nothing", "less_than", "5", false],
  ["entity.since", "greater_or_equal", "2026-05-31T10:00:00Z", true],
  ["entity.since", "older_than_days", "14", true],
  ["entity.since", "newer_than_days", "14", false],
  ["contact.last_contacted_at", "older_than_days", "30", true],
  ["entity.nothing", "older_than_days", "30", false],
];

test.each(conditions)("%s %s %s: %s", (field, op, value, holds) => {
  expect(conditionHolds({ all: [{ field, op, value }] }, values, NOW)).toBe(holds);
});

test.each([
  ["entity.amount", "greater_than", "10.000", false],
  ["entity.amount", "less_than", "10.000 €", true],
  ["entity.amount", "greater_than", 49.125, true],
  ["trigger.answers.budget", "greater_or_equal", "1.500", true],
  ["cf.weight", "less_than", "12,5", true],
  ["cf.mileage", "greater_than", "5.000", true],
] as const)("where fractions have a comma, %s %s %s: %s", (field, op, value, holds) => {
  const { trigger } = values;
  const localValues: RunValues = {
    ...values,
    entity: { amount: "50.00", cf: { weight: "12.125", mileage: "45.000" } },
    trigger: { ...trigger, payload: { answers: { budget: "1.500 €" } } },
  };
  const reading = { currency: "EUR", isPointThousands: true };
  expect(conditionHolds({ all: [{ field, op, value }] }, localValues, NOW, reading)).toBe(holds);
});

test("an empty condition is always true, and both lists must match", () => {
  const yes = { field: "title", op: "is_set" } as const;
  const no = { field: "title", op: "is_empty" } as const;
  expect(conditionHolds({ all: [] }, values, NOW)).toBe(true);
  expect(conditionHolds({ any: [no, yes] }, values, NOW)).toBe(true);
  expect(conditionHolds({ all: [yes], any: [no] }, values, NOW)).toBe(false);
});

test("texts are filled in from the record, its contact and the trigger, and are escaped in an email", () => {
  const text =
    "{{first_name}} {{entity.tags}} {{contact.cf.due}} {{nothing.at.all}}{{x|-}} {{trigger.your-name}}";
  expect(fillTemplateVariables(text, {}, templateOptionsOf(values))).toBe(
    "Ada VIP, Lead 2026-07-01 - <b>Jo</b>",
  );
  expect(fillEmailHtml("<p>{{trigger.payload.your-name}}</p>", {}, templateOptionsOf(values))).toBe(
    "<p>&lt;b&gt;Jo&lt;/b&gt;</p>",
  );
});

test("nobody gets JSON in a message", () => {
  const lead = { name: "Ada", pets: [{ name: "Rex" }, "Tom"] };
  const posted = { ...values, trigger: { ...values.trigger, payload: { lead } } };
  const text = "{{trigger.payload.}}{{trigger.payload.lead}}{{trigger}}|{{trigger.lead.pets}}";
  expect(fillTemplateVariables(text, {}, templateOptionsOf(posted))).toBe("|Tom");
});

describe("schedules", () => {
  const toronto = { timezone: "America/Toronto" };

  test("02:30 comes once on each day of the year, even when the clocks change", () => {
    const config: ScheduleConfig = { recurrence: "daily", time_of_day: "02:30", ...toronto };
    const days = new Set<string>();
    let time = Date.parse("2026-01-01T00:00:00-05:00");
    for (let i = 0; i < 365; i++) {
      time = nextFire(config, time) as number;
      days.add(new Date(time).toLocaleDateString("en-CA", { timeZone: toronto.timezone }));
    }
    expect(days.size).toBe(365);
    expect([...days].at(-1)).toBe("2026-12-31");
  });

  test.each<[ScheduleConfig, string | undefined]>([
    [{ recurrence: "one_time", run_at: "2026-06-15T09:00", ...toronto }, "2026-06-15T13:00"],
    [{ recurrence: "one_time", run_at: "2026-06-15T07:00", ...toronto }, undefined],
    [{ recurrence: "hourly", minute_of_hour: 0 }, "2026-06-15T13:00"],
    [{ recurrence: "hourly", minute_of_hour: 5 }, "2026-06-15T12:05"],
    [{ recurrence: "weekly", time_of_day: "09:00", days_of_week: [0, 6] }, "2026-06-20T09:00"],
  ])("%j", (config, next) => {
    const time = nextFire(config, NOW);
    expect(time && new Date(time).toISOString().slice(0, 16)).toBe(next);
  });

  test("names the missing setting", () => {
    expect(validateScheduleConfig({ recurrence: "weekly", time_of_day: "09:00" })).toBe(
      "Pick at least one weekday",
    );
    expect(validateScheduleConfig({ recurrence: "hourly" })).toBe("Pick a minute-of-hour (0–59)");
    expect(validateScheduleConfig({ recurrence: "hourly", minute_of_hour: 0 })).toBeNull();
  });
});

describe("data of inbound webhooks", () => {
  const answers = [
    { type: "text", field: { id: "a" }, text: "Hi" },
    { type: "email", field: { id: "b" }, email: "jo@example.com" },
  ];
  const body = { "your-name": "Jo", items: [1, 2, 3], form: { answers }, nothing: null };

  test.each([
    ["items[0]", 1],
    [".items..2", 3],
    ["items.3", undefined],
    ["items.-1", undefined],
    ["items.length", undefined],
    ["your-name.0", undefined],
    ["nothing", null],
    ["__proto__.toString", undefined],
    ["form.answers[type=email].email", undefined],
  ])("%s reads %s", (path, value) => {
    expect(readPayloadPath(body, path)).toEqual(value);
  });

  test("the service also finds an item by the value of a field", () => {
    const read = (path: string) => readPayloadPath(body, path, { filters: true });
    expect(read("payload.form.answers[type=email].email")).toBe("jo@example.com");
    expect(read("form.answers[field.id=a].text")).toBe("Hi");
    expect(read("form.answers[type=phone].text")).toBeUndefined();
  });

  test("a value found by a path replaces the fixed value", () => {
    const fields = { tags: "missing", first_name: "your-name", notes: "nothing" };
    const fixed = { tags: ["lead"], notes: "x" };
    expect(evaluateMapping({ fields, static: fixed }, body)).toEqual({
      tags: ["lead"],
      notes: null,
      first_name: "Jo",
    });
  });

  test("lists the paths of an example", () => {
    expect(listPayloadPaths({ a: [1, 2, 3, 4], b: {}, c: null })).toEqual([
      "a[0]",
      "a[1]",
      "a[2]",
      "b",
      "c",
    ]);
    expect([{}, 5, null, []].map(listPayloadPaths)).toEqual([[], [], [], []]);
    const many = Object.fromEntries(Array.from({ length: 201 }, (_, i) => [`k${i}`, i]));
    expect(listPayloadPaths(many)).toHaveLength(200);
  });
});

test("formats waits and events", () => {
  expect([90, 5_400, 129_600].map(formatDelaySeconds)).toEqual(["2m", "1.5h", "1.5d"]);
  expect([0, 90, 5_400, 7_200].map(splitDelaySeconds)).toEqual([
    { value: 0, unit: "minutes" },
    { value: 90, unit: "seconds" },
    { value: 90, unit: "minutes" },
    { value: 2, unit: "hours" },
  ]);
  expect(["deal.stage_changed", "sms.received", "ping"].map(formatEventName)).toEqual([
    "Deal stage changed",
    "SMS received",
    "Ping",
  ]);
});
