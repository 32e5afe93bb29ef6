import { expect, test } from "vitest";
import { loseReplies, testDesktop } from "./testing.ts";

test("time entries can be added, timed, listed, changed and deleted", async () => {
  const { api } = await testDesktop();
  const { entry } = await api.timeEntries.create({ duration: "45m", description: "Site visit" });
  const { running } = await api.timeEntries.start();
  expect((await api.timeEntries.running()).running?.id).toBe(running.id);
  // A page that still shows an older timer can't stop the present one.
  expect(await api.timeEntries.stop(entry.id)).toMatchObject({
    stopped: null,
    running: { id: running.id },
  });
  expect((await api.timeEntries.stop(running.id)).stopped?.id).toBe(running.id);
  await api.timeEntries.delete(running.id);

  const changed = await api.timeEntries.update(entry.id, { rate: "80", before: { rate: null } });
  expect(changed.entry.amount).toBe("60.00");
  await expect(
    api.timeEntries.update(entry.id, { duration: "1h", before: { duration: "60" } }),
  ).rejects.toMatchObject({ code: "CHANGED", present: { duration: "2700" } });
  expect((await api.timeEntries.summary()).totals.total_sec).toBe(2700);
  const { entries } = await api.timeEntries.list({ status: "unbilled", contact_id: "", limit: 5 });
  expect(entries).toEqual([changed.entry]);
});

test("a time entry whose reply was lost is stored once, even if it is sent again", async () => {
  const { api, service } = await testDesktop();
  const work = { duration: "45m", description: "Site visit" };
  let isAway = true;
  loseReplies(service, ({ method }) => isAway && method === "POST");
  await expect(api.timeEntries.create(work)).rejects.toMatchObject({ code: "NETWORK" });
  isAway = false;
  await api.timeEntries.create(work);
  expect((await api.timeEntries.list()).entries).toHaveLength(1);
});
