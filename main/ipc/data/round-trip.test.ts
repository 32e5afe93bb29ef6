import { expect, test } from "vitest";
import { eachCsvRow } from "../../../domain/import/csv-rows.ts";
import { guessImportTarget, SKIP_COLUMN } from "../../../domain/import/targets.ts";
import {
  buildEntityImportRows,
  type Entity,
  guessEntityColumns,
} from "../../../renderer/import/entities/columns.ts";
import { suppress } from "../../../service/email/suppressions.ts";
import type { Client } from "../../../service/testing.ts";
import { signInWithToken } from "../../account/testing.ts";
import { dataDesktop } from "../../io/testing.ts";

const day = new Date().toISOString().slice(0, 10);

async function addCustomFields({ call }: Client) {
  for (const [entity_type, name, type] of [
    ["contact", "Gate code", "text"],
    ["contact", "Birthday", "date"],
    ["company", "Trade", "text"],
    ["deal", "Wood", "text"],
  ]) {
    await call("POST", "/custom-fields", { entity_type, name, type });
  }
}

test("exported records can be imported into a new account without changes", async () => {
  const { api, client, saved, service } = await dataDesktop();
  const { call, account } = client;
  const add = async (path: string, fields: object) => {
    const { body } = await call<Record<string, { id: string }>>("POST", path, fields);
    return Object.values(body)[0]?.id ?? "";
  };
  const exported = async (kind: Entity | "contacts") => {
    await api.export.csv(kind);
    const [header = [], ...rows] = eachCsvRow(
      saved.get(`halvery_${kind}_${day}.csv`)?.slice(1) ?? "",
    );
    return { header, rows };
  };

  await addCustomFields(client);
  const acme = await add("/companies", {
    name: "Acme, Inc",
    industry: "Roofs",
    website: "acme.test",
    city: "Leeds",
    notes: "Pays late\nGate 4411",
    custom_fields: { trade: "=SUM(1)" },
  });
  await add(`/companies/${acme}/addresses`, { street: "1 Main St", city: "Bath", country: "UK" });
  const ada = await add("/contacts", {
    first_name: "Ada",
    last_name: "Long",
    email: "ada@x.test",
    phone: "+14165550101",
    phone_secondary: "+33612345678",
    position: "Owner",
    city: "Old town",
    notes: "Tall\n- likes tea; =really",
    company_id: acme,
    custom_fields: { gate_code: "0042", birthday: "1990-04-03" },
  });
  await add(`/contacts/${ada}/addresses`, { street: "5 Elm Rd", city: "Guelph", province: "ON" });
  const olsen = { last_name: "Olsen", email: "fam@x.test" };
  const mira = await add("/contacts", { ...olsen, first_name: "Mira" });
  const kai = await add("/contacts", { ...olsen, first_name: "Kai", phone: "+14165550102" });
  const roy = await add("/contacts", { last_name: "Roy", email: "info@roy.test" });
  const ann = await add("/contacts", { first_name: "Ann", last_name: "Lee" });
  await add("/contacts", { first_name: "Ned", email: "ned@x.test", city: "Rome" });
  await call("POST", "/sms-optouts", { phones: ["+14165550102"] });
  await call("POST", "/email-suppressions", { emails: ["fam@x.test"] });
  account.write((tx) => {
    for (const email of ["ned@x.test", "ada@x.test"]) suppress(tx, email, "bounced");
    suppress(tx, "ada@x.test", "unsubscribed");
  });
  const roof = await add("/deals", {
    title: "Roof",
    value_cents: 123450,
    contact_id: kai,
    company_id: acme,
    close_date: "2027-03-14",
    notes: "Steep",
    custom_fields: { wood: "Oak" },
  });
  for (const [title, contact_id] of Object.entries({
    Wall: mira,
    Door: ann,
    Gate: roy,
    Step: "",
  })) {
    await add("/deals", { title, contact_id: contact_id || null });
  }
  const tag = await add("/tags", { name: 'Big, "old"' });
  for (const path of [`contacts/${ada}`, `deals/${roof}`]) {
    await call("PATCH", `/${path}/tags`, { add: [tag] });
  }
  const before = {
    companies: await exported("companies"),
    contacts: await exported("contacts"),
    deals: await exported("deals"),
  };
  const written = before.contacts.rows.map((cells) =>
    ["first_name", "city", "opted_out"].map((name) => cells[before.contacts.header.indexOf(name)]),
  );
  expect(written).toEqual([
    ["Ada", "Guelph", "email"],
    ["Ann", "", ""],
    ["Kai", "", "sms; email"],
    ["Mira", "", "email"],
    ["Ned", "Rome", ""],
    ["", "", ""],
  ]);
  const people = Buffer.from(saved.get(`halvery_contacts_${day}.csv`) ?? "");

  const next = await service.signUp();
  await addCustomFields(next);
  signInWithToken(next.token);
  const importAll = (kind: Entity) => {
    const { header, rows } = before[kind];
    const keys = guessEntityColumns(kind, header);
    return api.importEntities(kind, buildEntityImportRows(rows, keys));
  };
  await importAll("companies");
  const { header } = before.contacts;
  const custom = header
    .map((value) => ({ value, name: "" }))
    .filter(({ value }) => /^cf:/.test(value));
  const targets = header.map((name, i) => [i, guessImportTarget(name, custom)]);
  const mapping = Object.fromEntries(targets.filter(([, target]) => target !== SKIP_COLUMN));
  await api.import.fileBuffer(people, "people.csv", mapping, "again");
  await importAll("deals");

  const comparable = ({ header, rows }: typeof before.deals) =>
    rows
      .map((cells) =>
        header.flatMap((name, i) =>
          ["id", "created_at"].includes(name)
            ? []
            : `${name}: ${cells[i]?.replace(/(; )?imported · again/, "")}`,
        ),
      )
      .sort();
  for (const kind of ["companies", "contacts", "deals"] as const) {
    expect(comparable(await exported(kind)), kind).toEqual(comparable(before[kind]));
  }
});
