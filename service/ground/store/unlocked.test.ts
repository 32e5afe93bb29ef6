import { expect, test, vi } from "vitest";
import { HOUR_MS } from "../../../domain/durations.ts";
import { testService, writeBeside } from "../../testing.ts";
import { insert } from "./account.ts";
import { unlocked, whileAtWork } from "./unlocked.ts";

test("a helper of the service is waited for to its end, and nobody else for good", async () => {
  const { account } = await testService().signUp();
  let hours = 0;
  vi.spyOn(performance, "now").mockImplementation(() => ++hours * HOUR_MS);
  writeBeside(account);
  await unlocked(account);
  expect(account.connection.isLocked()).toBe(true);
  await whileAtWork(account.id, unlocked(account));
  expect(account.connection.isLocked()).toBe(false);
  vi.restoreAllMocks();
});

test("conversations are read while another process writes", async () => {
  const { account, call } = await testService().signUp();
  account.write((tx) => {
    const text = { thread_key: "t", direction: "inbound", status: "received", sent_at: tx.now };
    insert(tx, "sms_messages", text);
    insert(tx, "email_messages", { thread_id: "m", direction: "inbound", folder: "inbox" });
  });
  writeBeside(account);
  for (const path of ["/sms-threads/t/messages", "/email-threads/m/messages"]) {
    expect(await call("GET", path)).toMatchObject({ status: 200, body: { messages: [{}] } });
  }
});
