import { expect, test } from "vitest";
import { act } from "./actions.ts";
import type { Actor } from "./core/store/account.ts";
import { actingAs } from "./core/store/acting.ts";
import { testService } from "./testing.ts";

const by: Actor = { kind: "workflow", id: "w", name: "Welcome" };

test("workflows get the same checks as the page, and the log names the workflow", async () => {
  const { account, call } = await testService().signUp();
  const longName = { first_name: "x".repeat(3_000) };
  const page = await call<{ message: string }>("POST", "/contacts", longName);
  const create = (fields: object) =>
    account.write((tx) => act(actingAs(tx, by), "contact.create", fields));
  expect(() => create(longName)).toThrow(page.body.message);

  const { id } = create({ first_name: " Ana ", phone: "(416) 555-0100" });
  const tag = { record: "contacts", record_ids: [id], tag_name: "Lead" };
  account.write((tx) => act(actingAs(tx, by), "tag.apply", tag));
  const changed = account.write((tx) =>
    act(actingAs(tx, by), "contact.update", { city: "Ghent" }, id),
  );
  expect(changed).toMatchObject({ first_name: "Ana", phone: "+14165550100", city: "Ghent" });
  const log = account.all<{ by: string }>(
    "SELECT metadata ->> '$.by.name' AS by FROM activity WHERE entity_id = ?",
    id,
  );
  expect(log.map((entry) => entry.by)).toEqual(["Welcome", "Welcome", "Welcome"]);
});
