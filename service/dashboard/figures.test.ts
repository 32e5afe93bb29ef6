import { expect, test } from "vitest";
import type { DashboardFigures } from "../../domain/api/dashboard.ts";
import type { DealReply } from "../../domain/api/deals.ts";
import { pipelines, stagesOf } from "../deals/stages.ts";
import { testService } from "../testing.ts";

test("deals count in their stage, won ones apart, and open ones go quiet after 30 days", async () => {
  const service = testService();
  const client = await service.signUp();
  const { account, call } = client;
  const stages = stagesOf(account, pipelines(account)[0]?.id ?? "");
  const add = async (stage: string, value_cents: number) => {
    const stage_id = stages.find(({ name }) => name === stage)?.id;
    const made = await call<DealReply>("POST", "/deals", { title: "a", stage_id, value_cents });
    return made.body.deal.id;
  };
  await add("In Progress", 500);
  await add("Won", 9000);
  await add("Lost", 100);
  service.setTime(31 * 86_400_000);
  await add("In Progress", 700);
  await call("DELETE", `/deals/${await add("New", 40)}`);

  const { body } = await call<DashboardFigures>("GET", "/dashboard-figures?zone=Asia/Tokyo");
  expect(body).toMatchObject({
    contact_count: 0,
    open_stages: [
      { name: "New", count: 0, value_cents: 0 },
      { name: "In Progress", count: 2, value_cents: 1200 },
    ],
    open_count: 2,
    quiet_count: 1,
    won_count: 1,
    won_cents: 9000,
  });
  expect(body.open_stages).toHaveLength(2);
  expect((await call("GET", "/dashboard-figures?zone=Mars")).status).toBe(400);
});
