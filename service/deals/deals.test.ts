import { setImmediate } from "node:timers/promises";
import { expect, test } from "vitest";
import type { ContactReply } from "../../domain/api/contacts.ts";
import type {
  ContactStatusesReply,
  ContactStatusReply,
  DealDetailReply,
  DealReply,
  DealStageReply,
  PipelineReply,
  PipelinesReply,
} from "../../domain/api/deals.ts";
import { softDelete } from "../core/store/account.ts";
import { type Client, testService } from "../testing.ts";
import { createDeal, updateDeal } from "./deals.ts";
import { pipelines, stagesOf } from "./stages.ts";

const stageNamed = (client: Client, name: string, pipeline = 0) =>
  stagesOf(client.account, pipelines(client.account)[pipeline]?.id ?? "").find(
    (stage) => stage.name === name,
  )?.id ?? "";

const order = (client: Client, stage: string) =>
  client.account
    .all<{ title: string }>(
      "SELECT title FROM deals WHERE stage_id = ? AND deleted_at IS NULL ORDER BY position, created_at DESC",
      stage,
    )
    .map((deal) => deal.title)
    .join(" ");

const events = (client: Client, id: string) =>
  client.account
    .all<{ name: string }>("SELECT name FROM events WHERE entity_id = ? ORDER BY rowid", id)
    .map((event) => event.name);

async function deal(client: Client, title: string): Promise<string> {
  return (await client.call<DealReply>("POST", "/deals", { title })).body.deal.id;
}

test("deals keep their order on the board through moves, edits and an undone delete", async () => {
  const client = await testService().signUp();
  const [open, won] = [stageNamed(client, "New"), stageNamed(client, "Won")];
  const [a, b] = [await deal(client, "a"), await deal(client, "b"), await deal(client, "c")];
  await client.call("PATCH", `/deals/${a}`, { position: 1 });
  expect(order(client, open)).toBe("b a c");
  // Forms send the stage with every change.
  await client.call("PATCH", `/deals/${b}`, { stage_id: open, notes: "Tall" });
  expect(order(client, open)).toBe("b a c");

  await client.call("DELETE", `/deals/${a}`);
  await deal(client, "d");
  expect(order(client, open)).toBe("b c d");
  await client.call("POST", "/deals/restore", { ids: [a] });
  expect(order(client, open)).toBe("b a c d");
  await client.call("PATCH", `/deals/${a}`, { stage_id: won, position: 0 });
  expect([order(client, open), order(client, won)]).toEqual(["b c d", "a"]);
});

test("a deal is where it was put, also after many moves", async () => {
  const client = await testService().signUp();
  const open = stageNamed(client, "New");
  const ids: string[] = [];
  for (const title of "abcdef") ids.push(await deal(client, title));
  // Older desktops only knew some of the deals, so they stored equal positions.
  client.account.write((tx) => tx.run("UPDATE deals SET position = 7 WHERE title IN ('c', 'd')"));
  const titles = order(client, open).split(" ");
  for (let n = 0; n < 60; n++) {
    const [from, to] = [(n * 5) % 6, (n * 7) % 5];
    const [title = ""] = titles.splice(from, 1);
    titles.splice(to, 0, title);
    const id = ids["abcdef".indexOf(title)];
    await client.call("PATCH", `/deals/${id}`, { position: to });
    expect(order(client, open)).toBe(titles.join(" "));
  }
  // A backup with negative positions would be refused.
  expect(client.account.get("SELECT id FROM deals WHERE position < 0")).toBeUndefined();
});

test("a repeated request doesn't log again how a deal ended", async () => {
  const client = await testService().signUp();
  const [open, lost] = [stageNamed(client, "New"), stageNamed(client, "Lost")];
  const id = await deal(client, "a");
  const patch = async (fields: object) =>
    (await client.call<DealReply>("PATCH", `/deals/${id}`, fields)).body.deal;
  for (let n = 0; n < 2; n++) {
    await patch({ stage_id: lost, position: 0, lost_reason: "Price" });
  }
  expect(events(client, id)).toEqual(["deal.created", "deal.stage_changed", "deal.lost"]);

  expect(await patch({ stage_id: open })).toMatchObject({ lost_reason: "Price" });
  expect(await patch({ stage_id: lost })).toMatchObject({ lost_reason: null });
});

test("a deal keeps the day on which it was won, and gets its close date if it is entered later", async () => {
  const { signUp, setTime } = testService();
  const client = await signUp();
  const won = stageNamed(client, "Won");
  const paid = (
    await client.call<DealStageReply>("POST", "/deal-stages", { name: "Paid", is_won: 1 })
  ).body.stage.id;
  const read = async (id: string) =>
    (await client.call<DealReply>("GET", `/deals/${id}`)).body.deal;
  const id = await deal(client, "a");
  await client.call("PATCH", `/deals/${id}`, { stage_id: won });
  const { won_at } = await read(id);
  expect(won_at).toBe("2027-03-01T09:00:00.000Z");

  setTime("2027-03-09T09:00:00Z");
  await client.call("PATCH", `/deals/${id}`, { stage_id: paid, title: "b" });
  await client.call("DELETE", `/deal-stages/${paid}?reassign_to=${won}`);
  expect(await read(id)).toMatchObject({ stage_id: won, won_at, closed_at: won_at });
  expect(events(client, id).filter((name) => name === "deal.won")).toHaveLength(1);

  const late = { title: "c", stage_id: won, close_date: "2023-05-04" };
  const { body } = await client.call<DealReply>("POST", "/deals", late);
  expect(body.deal.won_at).toBe("2023-05-04T12:00:00.000Z");
  await client.call("PATCH", `/deals/${id}`, { stage_id: stageNamed(client, "New") });
  expect(await read(id)).toMatchObject({ won_at: null, closed_at: null });
  // The user changes the stage by mistake, and back.
  for (const is_won of [0, 1]) await client.call("PATCH", `/deal-stages/${won}`, { is_won });
  expect((await read(body.deal.id)).won_at).toBe("2023-05-04T12:00:00.000Z");
  await client.call("PATCH", `/deals/${id}`, { stage_id: won });
  expect((await read(id)).won_at).toBe("2027-03-09T09:00:00.000Z");
  expect(events(client, id).filter((name) => name === "deal.won")).toHaveLength(2);
});

test.each([
  ["title", " "],
  ["value_cents", -1],
  ["value_cents", 1e13],
  ["stage_id", "unknown"],
  ["contact_id", "unknown"],
  ["close_date", "soon"],
  ["custom_fields", { size: "10" }],
])("a wrong %s is refused and changes nothing", async (field, value) => {
  const client = await testService().signUp();
  const id = await deal(client, "a");
  const before = client.account.all("SELECT * FROM deals");
  const wrong = { notes: "Tall", [field]: value };
  expect((await client.call("PATCH", `/deals/${id}`, wrong)).status).toBeGreaterThanOrEqual(400);
  expect((await client.call("POST", "/deals", { title: "b", ...wrong })).status).not.toBe(201);
  expect(client.account.all("SELECT * FROM deals")).toEqual(before);
});

test("a stage with deals can only be deleted if they get another one", async () => {
  const client = await testService().signUp();
  const [stage, other] = [stageNamed(client, "New"), stageNamed(client, "In Progress")];
  const id = await deal(client, "a");
  expect(await client.call("DELETE", `/deal-stages/${stage}`)).toEqual({
    status: 409,
    body: {
      error: "DEAL_STAGE_IN_USE",
      message: "Cannot delete stage — 1 deal would be orphaned.",
      count: 1,
    },
  });

  // Deals that are moved into a won stage in this way are won.
  const interim = await client.call<DealStageReply>("POST", "/deal-stages", { name: "Interim" });
  await client.call("PATCH", `/deals/${id}`, { stage_id: interim.body.stage.id });
  const target = stageNamed(client, "Won");
  const path = `/deal-stages/${interim.body.stage.id}?reassign_to=${target}`;
  for (let n = 0; n < 2; n++) expect((await client.call("DELETE", path)).status).toBe(200);
  expect(order(client, target)).toBe("a");
  expect(client.account.all("SELECT id FROM activity WHERE action = 'won'")).toHaveLength(1);
  await client.call("PATCH", `/deals/${id}`, { stage_id: stage });

  // A deal that is restored after its stage was deleted goes to the first open one.
  await client.call("DELETE", `/deals/${id}`);
  expect((await client.call("DELETE", `/deal-stages/${stage}`)).status).toBe(200);
  await client.call("POST", "/deals/restore", { ids: [id] });
  const restored = await client.call<DealDetailReply>("GET", `/deals/${id}`);
  expect(restored.body.deal).toMatchObject({ stage_id: other, stage_name: "In Progress" });
});

test("deals that are won or deleted while their stage is being emptied stay won or deleted", async () => {
  const client = await testService().signUp();
  const { account } = client;
  const [stage, next, won] = ["New", "In Progress", "Won"].map((name) => stageNamed(client, name));
  const ids = account.write((tx) =>
    Array.from({ length: 50 }, () => createDeal(tx, { title: "Roof", stage_id: stage }).id),
  );
  const [first = "", last = ""] = [ids[0], ids.at(-1)];
  const left = () => account.all("SELECT id FROM deals WHERE stage_id = ?", stage).length;
  const deleting = client.call("DELETE", `/deal-stages/${stage}?reassign_to=${next}`);
  while (left() === 50) await setImmediate();
  const [deleted] = account.all<{ id: string }>(
    "SELECT id FROM deals WHERE stage_id = ? AND id NOT IN (?, ?) ORDER BY position DESC",
    stage,
    first,
    last,
  );
  account.write((tx) => {
    for (const id of [first, last]) updateDeal(tx, id, { stage_id: won });
    softDelete(tx, "deals", deleted?.id ?? "");
  });
  expect((await deleting).status).toBe(200);
  expect(account.all("SELECT id FROM deals WHERE stage_id = ?", won)).toHaveLength(2);
  expect(account.all("SELECT id FROM deals WHERE deleted_at IS NOT NULL")).toEqual([deleted]);
});

test("a won deal is still won when it is restored after its stage was deleted", async () => {
  const client = await testService().signUp();
  const won = stageNamed(client, "Won");
  const made = await client.call<DealStageReply>("POST", "/deal-stages", {
    name: "Signed",
    is_won: 1,
  });
  const signed = made.body.stage.id;
  const ids = [await deal(client, "a"), await deal(client, "b")];
  for (const id of ids) await client.call("PATCH", `/deals/${id}`, { stage_id: signed });
  const [id = "", other] = ids;
  const stageOf = async () => {
    await client.call("POST", "/deals/restore", { ids: [id] });
    const { deal } = (await client.call<DealDetailReply>("GET", `/deals/${id}`)).body;
    expect(deal.won_at).toBeTruthy();
    return deal.stage_id;
  };
  await client.call("DELETE", `/deals/${id}`);
  await client.call("PATCH", `/deals/${other}`, { stage_id: won });
  await client.call("DELETE", `/deal-stages/${signed}`);
  expect(await stageOf()).toBe(won);

  // If the other deals were moved to another stage, a restored deal is there too.
  await client.call("DELETE", `/deals/${id}`);
  const next = await client.call<DealStageReply>("POST", "/deal-stages", {
    name: "Paid",
    is_won: 1,
  });
  await client.call("DELETE", `/deal-stages/${won}?reassign_to=${next.body.stage.id}`);
  expect(await stageOf()).toBe(next.body.stage.id);
});

test("a new stage comes before the won and lost ones", async () => {
  const client = await testService().signUp();
  for (const more of [
    { name: "Measured" },
    { name: "Quoted" },
    { name: "Cancelled", is_lost: 1 },
  ]) {
    await client.call("POST", "/deal-stages", more);
  }
  const stages = stagesOf(client.account, pipelines(client.account)[0]?.id ?? "");
  const names = stages.map(({ name }) => name);
  expect(names.slice(-5)).toEqual(["Measured", "Quoted", "Won", "Lost", "Cancelled"]);
});

test("a new pipeline has the stages of its template, and can't be deleted while it has deals", async () => {
  const client = await testService().signUp();
  const made = await client.call<PipelineReply>("POST", "/pipelines", {
    name: "Service",
    template: "coach",
  });
  const { id } = made.body.pipeline;
  const stages = stagesOf(client.account, id);
  expect(stages.map((stage) => [stage.name, stage.is_won, stage.is_lost]).slice(-2)).toEqual([
    ["Booked", 1, 0],
    ["Not a fit", 0, 1],
  ]);
  const loses = { is_lost: 1 };
  const path = `/deal-stages/${stages.at(-2)?.id}`;
  expect((await client.call<DealStageReply>("PATCH", path, loses)).body.stage).toMatchObject({
    is_won: 0,
    is_lost: 1,
  });
  const held = await client.call<DealReply>("POST", "/deals", {
    title: "a",
    stage_id: stages[0]?.id,
  });
  expect(await client.call("DELETE", `/pipelines/${id}`)).toMatchObject({
    status: 409,
    body: { message: '"Service" still has 1 deal. Move or delete them first.' },
  });
  await client.call("DELETE", `/deals/${held.body.deal.id}`);
  await client.call("DELETE", `/pipelines/${id}`);
  const left = await client.call<PipelinesReply>("GET", "/pipelines");
  expect(left.body.pipelines.map((pipeline) => pipeline.is_default)).toEqual([true]);
});

test("one status is the default, and deleting a status gives its contacts another one", async () => {
  const client = await testService().signUp();
  const list = async () =>
    (await client.call<ContactStatusesReply>("GET", "/contact-statuses")).body;
  const [lead] = (await list()).statuses;
  const gone = await client.call<ContactReply>("POST", "/contacts", { first_name: "Eva" });
  await client.call("DELETE", `/contacts/${gone.body.contact.id}`);
  await client.call("POST", "/contacts", { first_name: "Ana" });
  await client.call("POST", "/contacts", { first_name: "Ben", status_id: null });
  expect(await list()).toMatchObject({
    none_count: 1,
    statuses: [{ name: "Lead", is_default: true, contact_count: 1 }, {}, {}],
  });

  const { body } = await client.call<ContactStatusReply>("POST", "/contact-statuses", {
    name: "New",
    is_default: true,
  });
  const path = `/contact-statuses/${lead?.id}?move_to=${body.status.id}&request_id=one`;
  for (let n = 0; n < 2; n++) {
    expect((await client.call("DELETE", path)).body).toEqual({ moved: 1 });
  }
  await client.call("POST", "/contacts/restore", { ids: [gone.body.contact.id] });
  const statuses = (await list()).statuses.filter((status) => status.is_default);
  expect(statuses).toMatchObject([{ name: "New", contact_count: 2 }]);
});
