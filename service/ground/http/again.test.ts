import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { slowRequest, testService, writeBeside } from "../../testing.ts";

test("a save is made once the import has ended that began right before it", async () => {
  const { service, signUp } = testService();
  const { account, token } = await signUp();
  const saving = slowRequest("http://service/contacts", "application/json", '{"first_name":"Ana"}');
  saving.request.headers.set("authorization", `Bearer ${token}`);
  const reply = service.fetch(saving.request);
  // It has waited for its turn by then.
  await pause(100);
  writeBeside(account);
  saving.end();
  expect((await reply).status).toBe(201);
  expect(account.all("SELECT first_name FROM contacts")).toEqual([{ first_name: "Ana" }]);
});
