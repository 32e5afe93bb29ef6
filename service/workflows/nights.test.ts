/** Which texts of workflows wait for the day, also if the shop has set no hours, and which are sent at night, too. */
import { expect, test } from "vitest";
import type { ScheduleConfig, WorkflowDefinition } from "../../domain/api/workflows.ts";
import { ADA, MONDAY_TO_FRIDAY, step, textingShop } from "./testing.ts";

const NEW_YORK = "+12125550111";
const DELHI = "+919876543210";
const text = step("send_sms", { body: "Hi" });
const aDay = step("delay", { delay_seconds: 86_400 });
const until7 = step("delay", { until_time: "07:00" });

const scheduled = (trigger_config: ScheduleConfig): Partial<WorkflowDefinition> => ({
  trigger_type: "scheduled",
  trigger_config: { ...trigger_config, audience: { tags: ["Club"] } },
});
const daily = (time_of_day: string) => scheduled({ recurrence: "daily", time_of_day });

interface Case {
  /** The default are texts to new contacts. */
  trigger?: Partial<WorkflowDefinition>;
  steps?: Partial<WorkflowDefinition>["steps"];
  phone?: string;
  /** When the contact is added, with the shop's clock. */
  added: string;
  /** When the computer is on after that. */
  on: string[];
  /** When the text is sent, if at all. */
  sent: string[];
}

test.each<[string, Case]>([
  ["a bar answers at midnight", { added: "02 00:05", on: ["02 00:06"], sent: ["02 00:06"] }],
  [
    "an answer that comes hours late waits for the morning",
    { added: "01 19:00", on: ["01 23:10", "02 05:45", "02 08:00"], sent: ["02 08:00"] },
  ],
  [
    "a late answer is sent at once by day",
    { added: "01 12:00", on: ["01 15:00"], sent: ["01 15:00"] },
  ],
  [
    "a follow-up to a form of 22:40 comes in the morning",
    {
      steps: [aDay, text],
      added: "01 22:40",
      on: ["01 22:41", "02 22:42", "03 08:00"],
      sent: ["03 08:00"],
    },
  ],
  [
    "a follow-up that was due while the computer was off doesn't come at night",
    {
      steps: [aDay, text],
      added: "01 19:30",
      on: ["01 19:31", "02 23:10", "03 05:45", "03 08:00"],
      sent: ["03 08:00"],
    },
  ],
  [
    "a time of day that the shop has typed counts, also at night",
    {
      steps: [aDay, until7, text],
      added: "01 12:00",
      on: ["01 12:01", "02 12:02", "03 07:00"],
      sent: ["03 07:00"],
    },
  ],
  [
    "a follow-up reaches New York by day",
    {
      steps: [aDay, text],
      phone: NEW_YORK,
      added: "01 10:04",
      on: ["01 10:05", "02 10:06", "02 13:00"],
      sent: ["02 13:00"],
    },
  ],
  [
    "a follow-up in New York's afternoon waits, because its reader may be where the shop is",
    {
      steps: [aDay, text],
      phone: NEW_YORK,
      added: "01 22:00",
      on: ["01 22:01", "02 22:02", "03 13:00"],
      sent: ["03 13:00"],
    },
  ],
  [
    "if the laptop is always closed when it is 8 in New York, the follow-up comes earlier after a day",
    {
      steps: [aDay, text],
      phone: NEW_YORK,
      added: "01 08:00",
      on: ["01 08:01", "02 08:02", "02 12:30", "03 08:05", "03 12:30"],
      sent: ["03 12:30"],
    },
  ],
  [
    "the staff hear at 6:30 where they work",
    { trigger: daily("06:30"), added: "01 12:00", on: ["02 06:30"], sent: ["02 06:30"] },
  ],
  [
    "a schedule reaches New York by day",
    {
      trigger: daily("10:00"),
      phone: NEW_YORK,
      added: "01 12:00",
      on: ["02 10:00", "02 13:00"],
      sent: ["02 13:00"],
    },
  ],
  [
    "a weekly schedule reaches New York also if the laptop is always closed when it is 8 there",
    {
      trigger: scheduled({ recurrence: "weekly", days_of_week: [2], time_of_day: "10:00" }),
      phone: NEW_YORK,
      added: "01 12:00",
      on: ["02 10:00", "02 12:30", "03 10:05", "03 12:30", "04 12:30"],
      sent: ["03 12:30"],
    },
  ],
  [
    "a daily schedule reaches Delhi in the evening if the laptop is only on from the afternoon",
    {
      trigger: daily("17:00"),
      phone: DELHI,
      added: "01 18:00",
      on: ["02 17:00", "03 16:00", "03 17:00", "04 16:00"],
      sent: ["03 16:00", "04 16:00"],
    },
  ],
  [
    "“Open today” is sent if the computer is opened soon after its time",
    { trigger: daily("20:45"), added: "01 22:00", on: ["02 21:20"], sent: ["02 21:20"] },
  ],
  [
    "“Open today” isn't sent if it was held up until night",
    {
      trigger: daily("18:30"),
      added: "01 20:00",
      on: ["02 23:10", "03 08:00", "03 18:30"],
      sent: ["03 18:30"],
    },
  ],
])("%s", async (_, { trigger, steps = [text], phone = ADA, added, on: times, sent }) => {
  const { on, client, workflows, sentTexts } = await textingShop();
  await workflows.on("contact.created", step("apply_tag", { tag_name: "Club" }));
  await workflows.create({ trigger_event: "contact.created", ...trigger, steps });
  const setTime = (time: string) => on.setTime(`2027-03-${time.replace(" ", "T")}:00Z`);
  setTime(added);
  await client.call("POST", "/contacts", { first_name: "Ada", phone });
  if (trigger) await workflows.settle();
  for (const time of times) {
    setTime(time);
    await workflows.settle();
  }
  expect(sentTexts()).toEqual(sent.map((time) => `03-${time} Hi`));
});

test("a text that follows from another workflow after days wakes nobody either", async () => {
  const { on, client, workflows, sentTexts } = await textingShop();
  await workflows.on("contact.created", aDay, step("apply_tag", { tag_name: "Old" }));
  await workflows.on("tag.applied", text);
  on.setTime("2027-03-01T22:40:00Z");
  await client.call("POST", "/contacts", { first_name: "Ada", phone: ADA });
  for (const time of ["01T22:41", "02T22:42", "03T08:00"]) {
    on.setTime(`2027-03-${time}:00Z`);
    await workflows.settle();
  }
  expect(sentTexts()).toEqual(["03-03 08:00 Hi"]);
});

test("texts that wait for the day abroad count once for the daily limit", async () => {
  const { on, client, workflows, sentTexts } = await textingShop();
  await client.call("PUT", "/workflows/send-window", { window: MONDAY_TO_FRIDAY });
  await client.call("PUT", "/workflows/send-caps", { sms: 2 });
  await workflows.on("contact.created", text);
  on.setTime("2027-03-01T20:00:00Z");
  for (const phone of [NEW_YORK, "+12125550112"]) {
    await client.call("POST", "/contacts", { first_name: "Ada", phone });
  }
  for (const time of ["01T20:01", "02T09:00", "02T13:00"]) {
    on.setTime(`2027-03-${time}:00Z`);
    await workflows.settle();
  }
  expect(sentTexts()).toEqual(["03-02 13:00 Hi", "03-02 13:00 Hi"]);
});
