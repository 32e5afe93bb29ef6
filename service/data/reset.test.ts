import { expect, test } from "vitest";
import { visit } from "../calendar/testing.ts";
import { insert } from "../core/store/account.ts";
import { accountWithRecords, password, restore } from "./testing.ts";

test("a reset closes the shop's public pages, and keeps what is a template", async () => {
  const { client } = await accountWithRecords();
  await client.call("POST", "/meeting-types", visit);
  await client.call("POST", "/forms", { template_id: "contact-me" });
  client.account.write((tx) => {
    insert(tx, "signing_templates", {
      ...{ name: "Consent", file: "x", size_bytes: 1 },
      ...{ pages: "[]", fields: "[]", roles: "[]" },
    });
  });
  const counts = () =>
    ["meeting_types", "lead_forms", "signing_templates"].map(
      (table) => client.account.all(`SELECT id FROM ${table}`).length,
    );
  expect(counts()).toEqual([1, 1, 1]);
  await restore(client, { data: { schema_version: 2 }, mode: "replace", password });
  expect(counts()).toEqual([0, 0, 1]);
});
