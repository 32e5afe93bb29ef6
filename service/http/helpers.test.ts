import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { testService } from "../testing.ts";

const contacts = (first_name: string) => ({
  custom_name: "List",
  rows: [{ first_name }],
  request_id: `import of ${first_name}`,
});

test("who sends or fetches without end keeps nobody from importing", async () => {
  const tests = testService({ ownComputer: false, now: () => new Date() });
  const maya = await tests.signUp();
  for (let i = 0; i < 9; i++) {
    const { token } = await tests.signUp();
    const headers = { authorization: `Bearer ${token}`, "content-type": "application/json" };
    const ask = (path: string, init = {}) =>
      tests.service.fetch(new Request(`http://service${path}`, { headers, ...init }));
    const body = new ReadableStream({ pull: () => pause(1_000_000, undefined, { ref: false }) });
    ask("/import/contacts", { method: "POST", body, duplex: "half" });
    const { status } = await ask("/backup/export");
    expect(status).toBe(200);
  }
  const reply = await maya.call("POST", "/import/contacts", contacts("Ana"));
  expect(reply).toMatchObject({ status: 200, body: { created: 1 } });
  expect(maya.account.all("SELECT first_name FROM contacts")).toEqual([{ first_name: "Ana" }]);
});
