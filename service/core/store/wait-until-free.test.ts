import { DatabaseSync } from "node:sqlite";
import { setTimeout as pause, setImmediate } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import { HOUR_MS } from "../../../domain/durations.ts";
import { lockBriefly, slowRequest, testService } from "../../testing.ts";
import { insert } from "./account.ts";
import { waitUntilFree, whileAtWork } from "./wait-until-free.ts";

test("waits for other processes of the service until they end, but not for ever for a strange one", async () => {
  const { account } = await testService().signUp();
  let hours = 0;
  vi.spyOn(performance, "now").mockImplementation(() => ++hours * HOUR_MS);
  lockBriefly(account);
  await waitUntilFree(account);
  expect(account.connection.isLocked()).toBe(true);
  await whileAtWork(account.id, waitUntilFree(account));
  expect(account.connection.isLocked()).toBe(false);
  vi.restoreAllMocks();
});

test("no other process can write between the wait and the save", async () => {
  const { account } = await testService().signUp();
  const other = new DatabaseSync(account.path);
  const begin = () => other.exec("BEGIN IMMEDIATE");
  await waitUntilFree(account);
  expect(begin).toThrow("locked");
  account.write((tx) => insert(tx, "notes", { body: "Saved" }));
  begin();
  other.exec("COMMIT");
  // If nothing is saved after the wait, others can soon write again.
  await waitUntilFree(account);
  await setImmediate();
  begin();
  other.close();
});

test("a request waits for an import that began while the request arrived", async () => {
  const { service, signUp } = testService();
  const { account, token } = await signUp();
  const saving = slowRequest("http://service/contacts", "application/json", '{"first_name":"Ana"}');
  saving.request.headers.set("authorization", `Bearer ${token}`);
  const reply = service.fetch(saving.request);
  // By now, the request has passed its first wait.
  await pause(100);
  lockBriefly(account);
  saving.end();
  expect((await reply).status).toBe(201);
  expect(account.all("SELECT first_name FROM contacts")).toEqual([{ first_name: "Ana" }]);
});

test("conversations can be read while another process writes", async () => {
  const { account, call } = await testService().signUp();
  account.write((tx) => {
    const text = { thread_key: "t", direction: "inbound", status: "received", sent_at: tx.now };
    insert(tx, "sms_messages", text);
    insert(tx, "email_messages", { thread_id: "m", direction: "inbound", folder: "inbox" });
  });
  lockBriefly(account);
  for (const path of ["/sms-threads/t/messages", "/email-threads/m/messages"]) {
    expect(await call("GET", path)).toMatchObject({ status: 200, body: { messages: [{}] } });
  }
});
