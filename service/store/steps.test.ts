import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { gunzipSync } from "node:zlib";
import { expect, test } from "vitest";
import { createContact } from "../contacts/contacts.ts";
import { testService } from "../testing.ts";

test("an account that the first version made still opens with its records", () => {
  const { service } = testService();
  const folder = join(service.dataDir, "accounts");
  mkdirSync(folder, { recursive: true });
  const file = readFileSync(join(import.meta.dirname, "first-account.db.gz"));
  writeFileSync(join(folder, "maya.db"), gunzipSync(file));

  const account = service.account("maya");
  const [deal] = account.all(
    `SELECT d.title, c.last_name, o.name AS company, n.body AS note, v.value, t.name AS tag
     FROM deals d JOIN contacts c ON c.id = d.contact_id JOIN companies o ON o.id = c.company_id
     JOIN notes n ON n.deal_id = d.id JOIN custom_field_values v ON v.entity_id = c.id
     JOIN contact_tags l ON l.contact_id = c.id JOIN tags t ON t.id = l.tag_id`,
  );
  expect(deal).toEqual({
    title: "Bakery counter",
    last_name: "Tessier",
    company: "Tessier Bakery",
    note: "Ash, not oak.",
    value: "3",
    tag: "Trade",
  });
  account.write((tx) => createContact(tx, { first_name: "Liam" }));
});
