import { expect, test } from "vitest";
import { insert } from "../store/account.ts";
import { testService } from "../testing.ts";

const alive = "SELECT id FROM contact_tags WHERE deleted_at IS NULL ORDER BY id";

test("a restored delete brings back what it took and nothing that was removed earlier", async () => {
  const client = await testService().signUp();
  const { account } = client;
  const { body } = await client.call<{ contact: { id: string } }>("POST", "/contacts", {
    first_name: "Ana",
  });
  const { id } = body.contact;
  account.write((tx) => {
    for (const tag of ["kept", "removed"]) {
      insert(tx, "contact_tags", { id: tag, contact_id: id, tag_id: tag });
    }
    tx.run("UPDATE contact_tags SET deleted_at = ? WHERE id = 'removed'", tx.now);
  });

  const first = await client.call("DELETE", "/contacts", { ids: [id] });
  expect(account.all(alive)).toEqual([]);
  const repeated = await client.call("DELETE", "/contacts", { ids: [id] });
  expect(repeated.body).toEqual(first.body);
  expect(first.body).toMatchObject({ deleted: 1, ids: [id] });
});
