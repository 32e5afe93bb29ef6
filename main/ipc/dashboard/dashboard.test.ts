import { expect, test, vi } from "vitest";
import { DAY_MS } from "../../../domain/durations.ts";
import { clearSessionToken } from "../../account/session.ts";
import { registerDealsHandlers } from "../deals.ts";
import { registerSettingsHandlers } from "../settings.ts";
import { testDesktop } from "../testing.ts";
import { registerDashboardHandlers } from "./index.ts";

test("the summary counts new contacts, deals and messages by day", async () => {
  const { api, client, service } = await testDesktop(
    registerDashboardHandlers,
    registerDealsHandlers,
  );
  await client.call("POST", "/contacts", { first_name: "Ben" });
  service.setTime(8 * DAY_MS);
  await client.call("POST", "/contacts", { first_name: "Ana" });
  for (const title of ["a", "b", "c"]) await api.deals.create({ title });
  const [deal] = await api.deals.list();
  const won = (await api.deals.stages.list()).find((stage) => stage.is_won);
  await api.deals.moveToStage(deal?.id ?? "", won?.id ?? "", 0);

  const { contacts, open_deals, won_deals, messages } = await api.dashboard.summary();
  expect(contacts.series_30d).toEqual([...Array(21).fill(0), 1, ...Array(7).fill(0), 1]);
  expect([contacts, open_deals, won_deals, messages].map((series) => series.delta_7d)).toEqual([
    1, 2, 1, 0,
  ]);

  clearSessionToken();
  expect((await api.dashboard.summary()).contacts).toEqual({
    series_30d: Array(30).fill(0),
    delta_7d: 0,
  });
});

test("layouts are stored, and one that can't be read is marked as unreadable", async () => {
  const { api } = await testDesktop(registerDashboardHandlers, registerSettingsHandlers);
  const layout = [{ key: "tasks", x: 0, y: 0, w: 6, h: 4 }];
  expect(await api.dashboard.layoutGet()).toEqual({ layout: null });
  await api.dashboard.layoutSave(layout);
  expect(await api.dashboard.layoutGet()).toEqual({ layout });
  expect(await api.nav.layoutGet()).toEqual({ layout: null });
  await api.dashboard.layoutReset();
  expect(await api.dashboard.layoutGet()).toEqual({ layout: null });

  vi.stubEnv("HV_WORKER_API_URL", "http://127.0.0.1:1");
  expect(await api.nav.layoutGet()).toEqual({ layout: null, unreadable: true });
  expect(await api.dashboard.setupChecklist()).toEqual({
    items: [],
    remaining: 0,
    complete: false,
  });
});
