import { expect, test } from "vitest";
import { testService } from "../testing.ts";
import { importRows } from "./testing.ts";

test.each(["contact", "company"] as const)(
  "if a %s has a row for each policy, the notes get all but the last, and later lists add nothing",
  async (kind) => {
    const path = kind === "contact" ? "contacts" : "companies";
    const client = await testService().signUp();
    for (const [name, type] of [
      ["Policy", "text"],
      ["Renewal", "date"],
    ]) {
      await client.call("POST", "/custom-fields", { entity_type: kind, name, type });
    }
    const ann =
      kind === "contact" ? { first_name: "Ann", email: "ann@x.test" } : { name: "Ann's Inn" };
    const row = (policy: string, renewal: string, notes?: string) => ({
      ...ann,
      notes,
      custom_fields: { policy, renewal },
    });
    const stored = () => ({
      notes: client.account.get<{ notes: string | null }>(`SELECT notes FROM ${path}`)?.notes,
      fields: client.account
        .all<{ value: string }>(
          "SELECT value FROM custom_field_values WHERE deleted_at IS NULL ORDER BY value",
        )
        .map(({ value }) => value),
    });
    // Somebody may be known long before the first list of policies.
    await importRows(client, path, [{ ...ann, notes: "Tall" }]);
    const rows = [
      row("Home", "3/14/2027", "Rings late"),
      row("Auto", "4/14/2027"),
      row("Boat", "5/14/2027"),
      row("Boat", "5/14/2027"),
    ];
    const first = {
      notes:
        "Tall\nRings late\nPolicy: Home · Renewal: 3/14/2027\nPolicy: Auto · Renewal: 4/14/2027",
      fields: ["2027-05-14", "Boat"],
    };
    await importRows(client, path, rows);
    expect(stored()).toEqual(first);
    await importRows(client, path, rows);
    expect(stored()).toEqual(first);
    await importRows(client, path, [row("Home", "3/14/2028"), row("Auto", "4/14/2028")]);
    expect(stored()).toEqual({ ...first, fields: ["2028-04-14", "Auto"] });
    // A list with one row for each person only replaces the values.
    await importRows(client, path, [row("Van", "4/14/2029")]);
    expect(stored()).toEqual({ ...first, fields: ["2029-04-14", "Van"] });
  },
);
