import { expect, test } from "vitest";
import { type StageFigures, sumByStage } from "../../domain/deal-figures.ts";
import { DAY_MS } from "../../domain/durations.ts";
import { registerDealsHandlers } from "./deals.ts";
import { registerTagsHandlers } from "./tags/index.ts";
import { testDesktop } from "./testing.ts";

test("a deal has its linked records, tags and fields, in the list, by itself and after a change", async () => {
  const { api, client } = await testDesktop(registerDealsHandlers, registerTagsHandlers);
  const { body } = await client.call<{ contact: { id: string } }>("POST", "/contacts", {
    first_name: "Ana",
    last_name: "Ruiz",
  });
  const contact_id = body.contact.id;
  const created = await api.deals.create({ title: 'A "roof"', value_cents: 1050, contact_id });
  const tag = await api.tags.create({ name: "Roof", color: "Blue" });
  expect(await api.tags.create({ name: " roof ", color: "" })).toMatchObject({
    id: tag.id,
    created: false,
  });
  await api.tags.addToDeal(created.id, tag.id);
  await api.customFields.create({ entity: "deal", field_type: "number", label: "Area" });
  expect(await api.customFields.setValues("deal", created.id, { area: 0 }, {})).toEqual({
    area: "0",
  });

  const [listed] = await api.deals.list({ contactId: contact_id });
  expect(listed).toMatchObject({
    title: 'A "roof"',
    contact_name: "Ana Ruiz",
    company_name: null,
    stage_name: "New",
    is_won: 0,
    won_at: null,
    tags: [{ id: tag.id, name: "Roof", color: "#2563EB" }],
    custom_field_values: '{"area":"0"}',
  });
  expect(await api.deals.list({ contactId: "nobody" })).toEqual([]);
  for (const title of ["ROOF", "röof"]) {
    expect(await api.deals.list({ title, limit: 4 })).toHaveLength(1);
  }
  expect(await api.deals.list({ title: "%" })).toEqual([]);

  const won = (await api.deals.stages.list()).find((stage) => stage.is_won === 1);
  const moved = await api.deals.moveToStage(created.id, won?.id ?? "", 0);
  expect(moved?.won_at).toBe(client.account.now().toISOString());
  expect((await api.deals.get(created.id))?.custom_field_values).toBe('{"area":"0"}');

  // Another window still shows the deal in its former stage.
  const [, other] = await api.deals.stages.list();
  const refused = api.deals.moveToStage(
    created.id,
    other?.id ?? "",
    0,
    undefined,
    created.stage_id,
  );
  await expect(refused).rejects.toMatchObject({ code: "CHANGED", present: { stage_id: won?.id } });

  const entries = await api.activity.listForContact(contact_id);
  expect(entries.map((entry) => entry.action)).toContain("won");
  const [latest] = await api.activity.list({ deal_id: created.id, limit: 1 });
  expect(JSON.parse(latest?.metadata ?? "")).toMatchObject({ contact_name: "Ana Ruiz" });
});

test("reordering changes only deals of the given stage", async () => {
  const { api } = await testDesktop(registerDealsHandlers);
  const [stage, otherStage] = await api.deals.stages.list();
  const add = async (title: string, stage_id = stage?.id) =>
    (await api.deals.create({ title, stage_id })).id;
  const ids = [await add("b"), await add("a"), await add("c", otherStage?.id)];
  await api.deals.reorderInStage(stage?.id ?? "", [ids[1], ids[0], ids[2]] as string[]);
  const positions = (await api.deals.list()).map(({ title, position }) => [title, position]);
  expect(positions.sort()).toEqual([
    ["a", 0],
    ["b", 1],
    ["c", 0],
  ]);
});

test("the figures of each stage are the sums of its deals, and `perStage` returns the first deals", async () => {
  const { api, service } = await testDesktop(registerDealsHandlers, registerTagsHandlers);
  const stages = await api.deals.stages.list();
  const won = stages.find((stage) => stage.is_won)?.id;
  const lost = stages.find((stage) => stage.is_lost)?.id;
  const add = (title: string, value_cents: number, stage_id = stages[0]?.id) =>
    api.deals.create({ title, value_cents, stage_id });
  const hot = await add("a", 700);
  for (const name of ["hot", "priority"]) {
    await api.tags.addToDeal(hot.id, (await api.tags.create({ name, color: "" })).id);
  }
  await add("b", 50);
  await api.deals.delete((await add("gone", 9_000)).id);
  const early = await add("early", 1_000);
  await api.deals.moveToStage(early.id, won ?? "", 0);
  const late = await Promise.all([add("late", 300), add("lost", 20)]);
  service.setTime(3 * DAY_MS);
  await api.deals.moveToStage(late[0].id, won ?? "", 1);
  await api.deals.moveToStage(late[1].id, lost ?? "", 0);

  const since = service.service.now().toISOString();
  const byStage = (one: StageFigures, other: StageFigures) =>
    one.stage_id.localeCompare(other.stage_id);
  const figures = (await api.deals.figures(since)).sort(byStage);
  expect(figures).toEqual(
    sumByStage(await api.deals.list(), since)
      .sort(byStage)
      .map((stage) => ({ ...stage, days: expect.closeTo(stage.days, 3) })),
  );
  expect(figures.find(({ stage_id }) => stage_id === won)).toMatchObject({
    count: 2,
    value_cents: 1_300,
    won_cents: 300,
    ended: 2,
    days: expect.closeTo(3, 3),
  });
  const top = await api.deals.list({ perStage: 1 });
  expect(top.map(({ title }) => title).sort()).toEqual(["a", "early", "lost"]);
});

test("an error of the service reaches the page with its code and count", async () => {
  const { api } = await testDesktop(registerDealsHandlers);
  const { stage_id } = await api.deals.create({ title: "a" });
  await expect(api.deals.stages.delete(stage_id)).rejects.toMatchObject({
    message: "Cannot delete stage — 1 deal would be orphaned.",
    code: "DEAL_STAGE_IN_USE",
    count: 1,
  });
});

test("stages and statuses refuse invalid values, and the error names the field", async () => {
  const { api } = await testDesktop(registerDealsHandlers);
  const { stages, contactStatuses } = api.deals;
  const wrong = <T>(value: unknown) => value as T;
  const all = () => Promise.all([stages.list(), contactStatuses.list()]);
  const before = await all();
  const refused: [() => Promise<unknown>, RegExp][] = [
    [() => stages.create({ name: wrong(null) }), /^Name/],
    [() => stages.create({ name: "Visit", is_won: wrong("yes") }), /^Is won/],
    [
      () => stages.update(before[0][0]?.id ?? "", { rot_days: wrong("soon"), before: {} }),
      /^Rot days/,
    ],
    [() => stages.reorder(wrong(undefined)), /^Ids/],
    [() => contactStatuses.create({ name: wrong(null) }), /^Name/],
    [() => contactStatuses.create({ name: "Regular", is_default: wrong("true") }), /^Is default/],
    [() => contactStatuses.reorder(wrong(null)), /^Ids/],
  ];
  for (const [call, reason] of refused) await expect(call()).rejects.toThrow(reason);
  expect(await all()).toEqual(before);

  expect(await stages.create({})).toMatchObject({ name: "New stage" });
  expect(await contactStatuses.create({ name: "Regular", color: "" })).toMatchObject({
    is_default: false,
  });
});
