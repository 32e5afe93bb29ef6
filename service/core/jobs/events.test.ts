import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { areas } from "../../areas.ts";
import { createContact } from "../../contacts/contacts.ts";
import { createDeal } from "../../deals/deals.ts";
import { testService } from "../../testing.ts";
import { openAccounts } from "../accounts.ts";
import type { Tx } from "../store/account.ts";
import { withoutEvents } from "../store/acting.ts";
import { type Listeners, listen, listenAsync, listenerJobs, passOnEvents } from "./events.ts";
import { openJobSlots } from "./job-slots.ts";
import { jobRunner } from "./runner.ts";

async function listening(listeners: Listeners) {
  const tests = testService();
  const { account } = await tests.signUp();
  account.write((tx) => {
    tx.run("DELETE FROM jobs");
    tx.run("DELETE FROM events");
  });
  /** Runs all due jobs with a new runner, as after a start of the service. */
  const tick = async () => {
    passOnEvents(account, listeners);
    const room = openJobSlots();
    const runner = jobRunner(account, listenerJobs(listeners), room, () => {});
    runner.start(tests.service);
    await runner.idle();
  };
  const left = () => account.all("SELECT id FROM events").length;
  return { account, tick, left, setTime: tests.setTime };
}

test("each listener handles an event once, even if another one fails", async () => {
  const heard: string[] = [];
  let isDown = true;
  const { account, tick, left, setTime } = await listening({
    "test.greet": listen(["contact.created"], (_, { payload }) => {
      heard.push(`greeted ${payload.first_name}`);
    }),
    "test.post": listenAsync(["contact.created", "deal.won"], async (event) => {
      if (isDown) throw new Error("down");
      heard.push(event.name === "deal.won" ? event.payload.title : event.payload.first_name);
    }),
  });
  account.write((tx) => {
    createContact(tx, { first_name: "Ana" });
    createContact(withoutEvents(tx), { first_name: "Imported" });
    createDeal(tx, { title: "Nobody listens" });
  });
  await tick();
  await tick();
  expect(heard).toEqual(["greeted Ana"]);
  expect(left()).toBe(1);

  isDown = false;
  setTime(60_000);
  await tick();
  expect(heard).toEqual(["greeted Ana", "Ana"]);
  expect(left()).toBe(0);
});

test("a listener gets a job only if it wants the event, or if `wants` throws", async () => {
  const heard: string[] = [];
  const hear = (_: Tx, { entity_id }: { entity_id: string }) => heard.push(entity_id);
  const { account, tick, left } = await listening({
    "test.idle": listen(["contact.created"], hear, { wants: () => false }),
    "test.fussy": listen(["contact.created"], hear, {
      wants: ({ payload }, db) =>
        payload.first_name === "Ana" && db.get("SELECT 1 FROM contacts WHERE first_name = 'Ana'"),
    }),
    "test.torn": listen(["deal.created"], hear, {
      wants() {
        throw new Error("no idea");
      },
    }),
  });
  const made = account.write((tx) => ({
    ben: createContact(tx, { first_name: "Ben" }),
    ana: createContact(tx, { first_name: "Ana" }),
    deal: createDeal(tx, { title: "Roof" }),
  }));
  await tick();
  expect(heard.toSorted()).toEqual([made.ana.id, made.deal.id].toSorted());
  expect(left()).toBe(0);
});

test("events that were deleted by a reset are not handled any more", async () => {
  const heard: string[] = [];
  const listeners = { "test.hear": listen(["contact.created"], (_, { id }) => heard.push(id)) };
  const { account, tick } = await listening(listeners);
  account.write((tx) => createContact(tx, { first_name: "Ana" }));
  passOnEvents(account, listeners);
  account.write((tx) => tx.run("DELETE FROM events"));
  await tick();
  expect(heard).toEqual([]);
  expect(account.all("SELECT id FROM jobs")).toEqual([]);
});

test("listeners that start each other are stopped", async () => {
  const { account, tick, left } = await listening({
    "test.copy": listen(["contact.created"], (tx, { payload }) => {
      createContact(tx, { first_name: `${payload.first_name}+` });
    }),
  });
  account.write((tx) => createContact(tx, { first_name: "Ana" }));
  for (let i = 0; i < 20; i++) await tick();
  expect(account.all("SELECT id FROM contacts")).toHaveLength(11);
  expect(left()).toBe(0);
});

test("events from before a restart are handled after it", async () => {
  const { service, signUp, setTime } = testService();
  const { account } = await signUp();
  const heard: string[] = [];
  const listeners = {
    "test.hear": listen(["contact.created"], (_, { payload }) => heard.push(payload.first_name)),
  };
  account.write((tx) => createContact(tx, { first_name: "Ana" }));
  account.close();
  const accounts = openAccounts({
    folder: join(service.dataDir, "accounts"),
    directory: service.directory,
    areas: [...areas, { listeners }],
    now: service.now,
    ownComputer: true,
    assertExists() {},
  });
  onTestFinished(accounts.close);
  for (let i = 0; i < 3; i++) {
    await accounts.rounds.startAll(service, [account.id]);
    await accounts.idle();
    setTime(60_000);
  }
  expect(heard).toEqual(["Ana"]);
});
