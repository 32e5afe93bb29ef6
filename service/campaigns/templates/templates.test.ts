import { expect, test } from "vitest";
import type { CampaignTemplatesReply } from "../../../domain/api/campaigns/campaigns.ts";
import type { ContactStatusesReply } from "../../../domain/api/deals.ts";
import { testService } from "../../testing.ts";

test("templates for the user's own trade come first", async () => {
  const { call } = await testService().signUp();
  const first = async (query: string) =>
    (await call<CampaignTemplatesReply>("GET", `/campaigns/templates${query}`)).body.templates[0];
  expect(await first("?kind=newsletter")).toMatchObject({ vertical: "Any business" });
  await call("PATCH", "/me", { industry: "realtor" });
  expect(await first("?kind=newsletter")).toMatchObject({ vertical: "Real estate" });
  await call("PATCH", "/me", { industry: "plumber" });
  expect(await first("")).toMatchObject({ vertical: "Home services" });
});

test("a template's audience uses the account's own tag, or otherwise its status", async () => {
  const { call } = await testService().signUp();
  const audience = async () => {
    const { templates } = (await call<CampaignTemplatesReply>("GET", "/campaigns/templates")).body;
    return templates.find(({ id }) => id === "welcome-series")?.audience_filter?.all;
  };
  const { statuses } = (await call<ContactStatusesReply>("GET", "/contact-statuses")).body;
  const lead = statuses.find(({ name }) => name === "Lead")?.id;
  expect(await audience()).toEqual([{ type: "status", op: "is", value: [lead] }]);
  await call("POST", "/tags", { name: "LEAD" });
  expect(await audience()).toEqual([{ type: "tag", value: "LEAD" }]);
});
