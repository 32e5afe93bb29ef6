import { expect, test } from "vitest";
import type { UndoableTable } from "../../../domain/api/records.ts";
import type { TagReply } from "../../../domain/api/tags.ts";
import { testService } from "../../testing.ts";
import { insert } from "../store/account.ts";

const webhook = { name: "Books", url: "https://books.example/in", events: ["*"] };
const script = { key: "recall", name: "Recall", call_goal: "Ask for a date" };

test.each<[kind: UndoableTable, path: string, body: object, deletedBy?: string]>([
  ["tasks", "/tasks", { title: "Order paint", due_at: "2027-03-02T10:00:00Z" }],
  ["time_entries", "/time-entries", { duration: "1h", description: "Painting" }],
  ["webhooks", "/webhooks", webhook],
  ["inbound_webhooks", "/inbound-webhooks", { name: "Leads", mapping_mode: "native" }],
  ["playbooks", "/playbooks", script, "key"],
  ["voicemail_drops", "/voicemail-drops", { name: "Missed you" }],
])(
  "an undo restores a deleted row of %s as it was, and only once",
  async (kind, path, body, by = "id") => {
    const { call } = await testService().signUp();
    const list = async () => Object.values((await call<object>("GET", path)).body).flat();
    expect((await call("POST", path, body)).status).toBeLessThan(300);
    const before = await list();
    const made = before.find((row) => Object.hasOwn(Object(row), "id")) as Record<string, string>;
    expect((await call("DELETE", `${path}/${made[by]}`)).status).toBe(200);
    expect(await list()).not.toContainEqual(made);
    for (const _ of ["pressed", "pressed again"]) {
      expect((await call("POST", "/undo", { kind, ids: [made.id] })).status).toBe(200);
      expect(await list()).toEqual(before);
    }
  },
);

test("after a running timer was deleted another one can start, and an undo restores the first one as stopped", async () => {
  const service = testService();
  const { call } = await service.signUp();
  service.setTime("2027-03-01T10:00:00Z");
  const started = await call<{ running: { id: string } }>("POST", "/time-entries/start", {});
  const { id } = started.body.running;
  service.setTime("2027-03-01T11:00:00Z");
  await call("DELETE", `/time-entries/${id}`);
  expect((await call("POST", "/time-entries/start", {})).status).toBeLessThan(300);
  await call("POST", "/undo", { kind: "time_entries", ids: [id] });
  const { body } = await call<{ entries: object[] }>("GET", "/time-entries");
  expect(body.entries).toContainEqual(expect.objectContaining({ id, running: false }));
});

test("a restored tag comes back to thousands of contacts, but not to those who had lost it before", async () => {
  const { call, account } = await testService().signUp();
  const { tag } = (await call<TagReply>("POST", "/tags", { name: "Spring fair" })).body;
  account.write((tx) => {
    for (let i = 0; i < 2_500; i++) {
      const deleted_at = i % 100 ? null : "2027-01-01T00:00:00.000Z";
      insert(tx, "contact_tags", { contact_id: `c${i}`, tag_id: tag.id, deleted_at });
    }
  });
  await call("DELETE", `/tags/${tag.id}`);
  const living = () => account.all("SELECT 1 FROM contact_tags WHERE deleted_at IS NULL").length;
  expect(living()).toBe(0);
  await call("POST", "/undo", { kind: "tags", ids: [tag.id] });
  expect(living()).toBe(2_475);
});

test("a record can't be restored beside a new one of the same name, but can beside one that was always there", async () => {
  const service = testService();
  const { call } = await service.signUp();
  const undone = async (kind: UndoableTable, path: string, wasThere: boolean) => {
    const make = () => call<Record<string, { id: string }>>("POST", path, { name: "Visit" });
    if (wasThere) await make();
    const [made] = Object.values((await make()).body);
    await call("DELETE", `${path}/${made?.id}`);
    service.setTime(60_000);
    if (!wasThere) await make();
    return (await call("POST", "/undo", { kind, ids: [made?.id] })).status;
  };
  expect(await undone("deal_stages", "/deal-stages", true)).toBe(200);
  expect(await undone("tags", "/tags", false)).toBe(409);

  const make = () => call<TagReply>("POST", "/tags", { name: "Fair" });
  const tags = [];
  for (const _ of ["first", "second"]) {
    const { tag } = (await make()).body;
    tags.push(tag);
    await call("DELETE", `/tags/${tag.id}`);
    service.setTime(60_000);
  }
  const undo = tags.map(
    ({ id }) =>
      () =>
        call("POST", "/undo", { kind: "tags", ids: [id] }),
  );
  expect([(await undo[0]?.())?.status, (await undo[1]?.())?.status]).toEqual([200, 409]);
});
