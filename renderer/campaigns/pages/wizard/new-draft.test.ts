import { expect, test } from "vitest";
import type { CampaignTemplate } from "../../../../domain/api/campaigns/campaigns.ts";
import { newCampaign } from "./new-draft.ts";

const template = {
  channel: "sms",
  send_mode: "now",
  content: { body: "One" },
  suggested_steps: [2, 5.6, -3].map((delay_days) => ({
    delay_days,
    channel: "email",
    content: { subject: "Later" },
  })),
} as CampaignTemplate;

const choices = {
  name: " June ",
  isNewsletter: false,
  template,
  channel: "sms" as const,
  audience_filter: {},
};

test("a template's further messages become steps that wait whole days", () => {
  const { name, send_mode, steps } = newCampaign(choices);
  expect([name, send_mode]).toEqual(["June", "drip"]);
  expect(steps?.map((step) => [step.channel, step.delay_seconds / 86_400])).toEqual([
    ["sms", 0],
    ["email", 2],
    ["email", 6],
    ["email", 0],
  ]);
});

test("a newsletter is always one email, whichever template it uses", () => {
  for (const from of [template, null]) {
    const made = newCampaign({ ...choices, isNewsletter: true, template: from });
    expect(made).toMatchObject({
      channel: "email",
      send_mode: "now",
      content: { kind: "newsletter" },
    });
    expect(made.steps).toBeUndefined();
  }
});
