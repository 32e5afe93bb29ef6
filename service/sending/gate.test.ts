import { expect, test } from "vitest";
import { HOUR_MS } from "../../domain/durations.ts";
import { writeSetting } from "../core/settings/stored.ts";
import type { Actor } from "../core/store/account.ts";
import { actingAs } from "../core/store/acting.ts";
import { testService } from "../testing.ts";
import { optOut } from "../texts/opt-outs.ts";
import { admit } from "./gate.ts";
import { suspend } from "./suspended.ts";
import { WORKFLOW_CAPS, WORKFLOW_WINDOW } from "./workflow-times.ts";

const workflow: Actor = { kind: "workflow", id: "w", name: "Welcome" };
const assistant: Actor = { kind: "assistant", id: "k", name: "Claude" };
const text = { channel: "text", to: "+14165550100" } as const;

test("workflows share their hours and a limit for each day, and no message is lost", async () => {
  const { account } = await testService().signUp();
  // Monday, 9 am in UTC.
  const admitted = account.write((tx) => {
    writeSetting(tx, WORKFLOW_WINDOW.key, { days: [1, 3], start_hour: 8, end_hour: 10 });
    writeSetting(tx, WORKFLOW_CAPS.key, { email: null, sms: 2 });
    return Array.from({ length: 5 }, () => admit(actingAs(tx, workflow), text));
  });
  expect(admitted.map((time) => time.slice(0, 13))).toEqual([
    "2027-03-01T09",
    "2027-03-01T09",
    // These hours are at night in the time zone of the recipient.
    "2027-03-03T13",
    "2027-03-03T13",
    "2027-03-08T13",
  ]);
  expect(account.write((tx) => admit(tx, text))).toBe("2027-03-01T09:00:00.000Z");
});

test("an assistant sends a hundred messages an hour, with all its keys together", async () => {
  const halvery = testService();
  const { account } = await halvery.signUp();
  const send = (id: string) =>
    account.write((tx) => admit(actingAs(tx, { ...assistant, id }), text));
  for (let n = 0; n < 100; n++) send(`${n % 2}`);
  expect(() => send("2")).toThrow("100 of these an hour");
  halvery.setTime(HOUR_MS);
  expect(() => send("2")).not.toThrow();
});

test("people who opted out get no messages, and a suspended account sends none until it is allowed again", async () => {
  const halvery = testService({ env: { HALVERY_TEST: "1" } });
  const { account } = await halvery.signUp();
  account.write((tx) => suspend(tx, ["text"]));
  expect(() => account.write((tx) => admit(tx, text))).toThrow("can't send texts at the moment");
  // Automatic messages are stored, and wait.
  account.write((tx) => admit(actingAs(tx, workflow), text));
  account.write((tx) => suspend(tx, []));
  account.write((tx) => optOut(tx, [text.to], "manual"));
  expect(() => account.write((tx) => admit(tx, text))).toThrow("no more texts");
});
