import { expect, test } from "vitest";
import type { CampaignTemplatesReply } from "../../../domain/api/campaigns/campaigns.ts";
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
