import { expect, test } from "vitest";
import type { ContactRecord } from "../../domain/api/contacts.ts";
import type {
  ImportContactsReply,
  PreviewContactsReply,
  UndoneReply,
} from "../../domain/api/import.ts";
import { noteExtensions } from "../contacts/numbers.ts";
import { type Client, testService } from "../testing.ts";

type Row = Record<string, unknown>;

async function importRows(client: Client, rows: Row[], options: object = {}) {
  const { body } = await client.call<ImportContactsReply>("POST", "/import/contacts", {
    rows,
    custom_name: "Fair",
    batch: { last: true },
    ...options,
  });
  return body;
}

async function preview(client: Client, rows: Row[]) {
  const { body } = await client.call<PreviewContactsReply>("POST", "/import/contacts/preview", {
    rows,
  });
  return body;
}

const people = ({ account }: Client) =>
  account.all<ContactRecord>("SELECT * FROM contacts WHERE deleted_at IS NULL ORDER BY rowid");

const file: Row[] = [
  { first_name: "Ada", email: "<MAILTO:Ada@Example.com>", company: "Acme", city: "Leeds" },
  { first_name: "Ben", last_name: "Ode", phone: "(415) 555-0100", email: "none", company: "ACME" },
  { first_name: "ben", last_name: "ODE", phone: "+1 415 555 0100", position: "Owner" },
  { phone: "'+442079460000" },
  { first_name: "Only A Name", phone: "none" },
  { phone: "none" },
  { last_name: "Only A Last Name", city: "Rome" },
  { first_name: "Ada", email: "ada@example.com", phone: "1234567" },
];
const expected = { bad_emails: 1, named_by_phone: 1 };

test("a preview says what the import will do, and importing the same file again creates nobody twice", async () => {
  const client = await testService().signUp();
  expect(await preview(client, file)).toEqual({
    create: 5,
    update: 0,
    skip: 1,
    repeats_in_file: 2,
    new_companies: 1,
    renamed: [],
    ...expected,
  });
  expect(people(client)).toEqual([]);

  expect(await importRows(client, file)).toMatchObject({
    created: 5,
    updated: 0,
    skipped: 1,
    ...expected,
  });
  const stored = people(client);
  expect(stored).toMatchObject([
    { first_name: "Ada", email: "ada@example.com", phone: "1234567", city: "Leeds" },
    { first_name: "ben", phone: "+14155550100", email: null, position: "Owner" },
    { first_name: "+44 20 7946 0000", phone: "+442079460000" },
    { first_name: "Only A Name" },
    { first_name: "", last_name: "Only A Last Name" },
  ]);

  expect(await preview(client, file)).toMatchObject({ create: 0, update: 5, new_companies: 0 });
  expect(await importRows(client, file)).toMatchObject({ created: 0, updated: 5 });
  expect(people(client).map(({ id }) => id)).toEqual(stored.map(({ id }) => id));
});

test("people whose numbers change within the file are created and counted once", async () => {
  const client = await testService().signUp();
  const changing: Row[] = [
    { first_name: "Cy", phone: "415 555 0111" },
    { first_name: "Cy", phone: "415 555 0111", phone_secondary: "415 555 0122" },
    { first_name: "Cy", phone: "415 555 0133", phone_secondary: "415 555 0122" },
    { first_name: "Di", email: "di@example.com", phone: "415 555 0144" },
    { first_name: "Di", email: "di@example.com", phone: "415 555 0155" },
    { first_name: "Di", phone: "415 555 0144" },
  ];
  expect(await preview(client, changing)).toMatchObject({ create: 2, repeats_in_file: 4 });
  expect(await importRows(client, changing)).toMatchObject({ created: 2 });
  expect(await importRows(client, changing)).toMatchObject({ created: 0, updated: 2 });
  expect(people(client)).toHaveLength(2);
});

test("the members of a family with one address stay separate, also when the file is imported again", async () => {
  const client = await testService().signUp();
  const at = { last_name: "Olsen", email: "mira@fam.test", phone: "416 555 7001" };
  const family: Row[] = [
    { ...at, first_name: "Mira" },
    { ...at, first_name: "Christopher" },
    { ...at, first_name: "Kai" },
    { ...at, first_name: "Chris", city: "Toronto" },
  ];
  expect(await preview(client, family)).toMatchObject({ create: 3, repeats_in_file: 1 });
  for (const created of [3, 0]) {
    expect(await importRows(client, family)).toMatchObject({ created });
    expect(people(client).map(({ first_name }) => first_name)).toEqual(["Mira", "Chris", "Kai"]);
  }
  // A row without a name counts for the person in the next row.
  await importRows(client, [{ email: at.email }, { ...at, first_name: "Christoph" }]);
  expect(people(client).map(({ first_name }) => first_name)).toEqual(["Mira", "Christoph", "Kai"]);
  expect(await importRows(client, [{ ...at, first_name: "Ida" }])).toMatchObject({ created: 1 });
});

test("a row without a name never merges two people, and replaces none of their values", async () => {
  const client = await testService().signUp();
  const email = "info@shop.test";
  const office: Row = { first_name: "info", email, phone: "416 555 7009", city: "Toronto" };
  const ann: Row = { first_name: "Ann", email };
  const ben: Row = { first_name: "Ben", last_name: "Ode", email, phone: "416 555 7002" };
  const both = [{ first_name: "Ann" }, { first_name: "Ben", phone: "+14165557002" }];
  for (const rows of [[ann, ben, office], [office], [office, ann, ben]]) {
    await importRows(client, rows);
    expect(people(client)).toMatchObject(both);
  }
});

test("a person named by an initial is taken for one of the family, and the others stay separate", async () => {
  const client = await testService().signUp();
  const named = (first_name: string) => ({ first_name, last_name: "Olsen", email: "j@fam.test" });
  await importRows(client, ["J.", "Jane", "John"].map(named));
  expect(people(client).map(({ first_name }) => first_name)).toEqual(["Jane", "John"]);
});

test("an initial matches a name and never replaces it, and Jane isn't Janet", async () => {
  const client = await testService().signUp();
  const named = (first_name: string, last_name = "Smith") => ({
    first_name,
    last_name,
    email: "j@fam.test",
  });
  const file = [
    ...[named("John"), named("J."), named("Jane"), named("Jane", "S."), named("Jane B.")],
    named("Janet"),
  ];
  for (const created of [3, 0]) {
    expect(await importRows(client, file)).toMatchObject({ created });
    expect(people(client)).toMatchObject([named("John"), named("Jane"), named("Janet")]);
  }
});

test("a first name made from an address or number is removed when a file brings the last name", async () => {
  const client = await testService().signUp();
  const [email, phone] = ["info@roy.test", "+14165550101"];
  await importRows(client, [{ first_name: "info", email }, { phone }, { phone, last_name: "Lee" }]);
  await importRows(client, [{ last_name: "Roy", email }]);
  const [first, second] = people(client);
  expect([first, second]).toMatchObject([
    { first_name: "", last_name: "Roy" },
    { first_name: "", last_name: "Lee" },
  ]);
});

test("a row without a name, but with the numbers of two people, doesn't merge them", async () => {
  const client = await testService().signUp();
  const [a, b] = ["+14165550101", "+14165550102"];
  const [ada, ben] = [
    { first_name: "Ada", phone: a },
    { first_name: "Ben", phone: b },
  ];
  await importRows(client, [ada, { phone: b, phone_secondary: a }, ben]);
  expect(people(client)).toMatchObject([ada, ben]);
});

test("no number is lost if a person has several rows, or a row has no name", async () => {
  const client = await testService().signUp();
  const [a, b, c, d] = [1, 2, 3, 4].map((at) => `+1416555010${at}`);
  const ada = { first_name: "Ada", email: "ada@x.test" };
  const file = [
    { ...ada, phone: a },
    { ...ada, phone: b },
    { ...ada, phone: a, phone_secondary: c },
    // The desktop fills in this name if the file has none.
    { first_name: "ada", email: ada.email, phone: d, notes: "Rings late" },
  ];
  for (let times = 0; times < 2; times++) {
    await importRows(client, file);
    expect(people(client)).toMatchObject([
      { phone: a, phone_secondary: b, notes: `${c}\nRings late\n${d}` },
    ]);
  }
  // A later file replaces the number.
  await importRows(client, [{ ...ada, phone: d }]);
  expect(people(client)).toMatchObject([{ phone: d, phone_secondary: b }]);
  // Another list may have the second number alone.
  await importRows(client, [{ ...ada, phone: b }]);
  expect(people(client)).toMatchObject([{ phone: d, phone_secondary: b }]);

  // In a family, the number may belong to any of them.
  const family = { last_name: "Olsen", email: "info@fam.test" };
  await importRows(client, [
    { ...family, first_name: "Mira" },
    { ...family, first_name: "Kai" },
    { first_name: "info", email: family.email, phone: a },
  ]);
  expect(people(client)).toMatchObject([
    {},
    { phone: null, notes: a },
    { phone: null, notes: null },
  ]);
});

test("the extension of a number, or a word beside it, goes into the notes", async () => {
  const client = await testService().signUp();
  const file = [
    { first_name: "Ada", phone: "212-555-0142 x12", notes: "Tall" },
    { first_name: "Ben", phone: "(212) 555-0142 ext. 13", phone_secondary: "212 555 0142" },
    {
      first_name: "Cy",
      phone: "030 1234567 ext 5",
      address: { city: "Berlin", country: "Germany" },
    },
    { first_name: "Di", phone: "ask at x12" },
    { first_name: "Eve", phone: "416-555-0101 (cell)" },
  ];
  // Former versions stored the number with its extension.
  const former = "phone = '212-555-0142 x12', phone_digits = '212555014212', notes = 'Tall'";
  for (const created of [5, 0, 0]) {
    expect(await importRows(client, file)).toMatchObject({ created });
    client.account.write((tx) => {
      tx.run(`UPDATE contacts SET ${former} WHERE first_name = 'Ada'`);
      noteExtensions(tx);
    });
    expect(people(client)).toMatchObject([
      { phone: "+12125550142", notes: "Tall\n212-555-0142 x12" },
      { phone: "+12125550142", phone_secondary: null, notes: "(212) 555-0142 ext. 13" },
      { phone: "+49301234567", notes: "030 1234567 ext 5" },
      { phone: "ask at x12", notes: null },
      { phone: "+14165550101", notes: "416-555-0101 (cell)" },
    ]);
  }
});

test("people who share a made-up address stay separate, also when the file is imported again", async () => {
  const client = await testService().signUp();
  const named = (last_name: string) => ({ first_name: "John", last_name, email: "none@none.com" });
  const file = ["Smith", "Doe"].map(named);
  await importRows(client, file);
  expect(await importRows(client, file)).toMatchObject({ created: 0, updated: 2 });
  expect(people(client).map(({ last_name }) => last_name)).toEqual(["Smith", "Doe"]);
});

test("a person with an address of their own is found by it under a new first name", async () => {
  const client = await testService().signUp();
  const rita = { last_name: "Wolf", email: "rita@wolf.test" };
  await importRows(client, [{ ...rita, first_name: "Margarita" }]);
  expect(await importRows(client, [{ ...rita, first_name: "Rita" }])).toMatchObject({ updated: 1 });
  expect(people(client)).toMatchObject([{ first_name: "Rita" }]);
  const family = [
    { ...rita, first_name: "Ben" },
    { ...rita, first_name: "Rita" },
  ];
  expect(await importRows(client, family)).toMatchObject({ created: 1, updated: 1 });
});

test("a contact without an email address gets the one in the file", async () => {
  const client = await testService().signUp();
  const ada = { first_name: "Ada", last_name: "Long", phone: "(416) 555-0111" };
  await importRows(client, [ada]);
  const later = { ...ada, email: "ada@long.test" };
  expect(await preview(client, [later])).toMatchObject({ create: 0, update: 1 });
  await importRows(client, [later]);
  // The same name with another address may be somebody else.
  await importRows(client, [{ ...ada, email: "ada@other.test" }]);
  expect(people(client).map(({ email }) => email)).toEqual(["ada@long.test", "ada@other.test"]);
});

test("whoever has refused newsletters gets none at another address in a later list either", async () => {
  const client = await testService().signUp();
  const ada = { first_name: "Ada", last_name: "Long", phone: "(416) 555-0111" };
  const bob = { first_name: "Bob", last_name: "Long", phone: "(416) 555-0111" };
  await importRows(client, [{ ...ada, email: "ada@long.test", opted_out: "email" }]);
  const later = [
    { ...ada, email: "ada@new.test" },
    { ...bob, email: "bob@long.test" },
  ];
  await importRows(client, later);
  const suppressed = client.account.all("SELECT email FROM email_suppressions ORDER BY email");
  expect(suppressed).toEqual([{ email: "ada@long.test" }, { email: "ada@new.test" }]);
});

test("a contact whose number lacks the country code is found by the full number", async () => {
  const client = await testService().signUp();
  const ines = { first_name: "Inès", last_name: "Roy" };
  await client.call("POST", "/contacts", { ...ines, phone: "06 12 34 56 78" });
  const later = { ...ines, phone: "+33612345678" };
  expect(await importRows(client, [later])).toMatchObject({ created: 0, updated: 1 });
  expect(await importRows(client, [later])).toMatchObject({ created: 0, updated: 1 });
});

test("an import keeps values that the file lacks, and never removes an opt-out", async () => {
  const client = await testService().signUp();
  await importRows(client, [
    { first_name: "Ada", email: "a@b.co", phone: "5550100", notes: "Old", opted_out: "sms" },
  ]);
  const rows = [
    // The desktop fills in this name if the file has none.
    { first_name: "a", email: "a@b.co", notes: "New", opted_out: "no" },
    { phone: "5550100", notes: "Newer", city: "Rome" },
  ];
  for (let times = 0; times < 2; times++) await importRows(client, rows);
  expect(people(client)).toMatchObject([
    { first_name: "Ada", notes: "Old\nNew\nNewer", city: "Rome" },
  ]);
  expect(client.account.all("SELECT channel FROM campaign_unsubscribes")).toEqual([
    { channel: "sms" },
  ]);
  // The number is stored, too, for when the contact is deleted and added again.
  expect((await client.call("GET", "/sms-optouts")).body.optouts).toMatchObject([
    { phone_number: "5550100", source: "imported" },
  ]);
});

test("tags, statuses, custom fields and addresses are stored as if they were entered by hand", async () => {
  const client = await testService().signUp();
  await client.call("POST", "/custom-fields", {
    entity_type: "contact",
    name: "Birthday",
    type: "date",
  });
  await client.call("POST", "/contact-statuses", { name: "Warm" });
  const row = {
    first_name: "Ada",
    email: "a@b.co",
    tags: ["VIP"],
    address: { street: "1 Main St", city: "Leeds" },
  };
  const reply = await importRows(
    client,
    [
      { ...row, custom_fields: { birthday: "3/4/1990", gone: "x" }, status: "warm" },
      { ...row, email: "b@b.co", custom_fields: { birthday: "soon" }, status: "Odd" },
      // Shows that the day comes first in this column.
      { first_name: "Cas", custom_fields: { birthday: "28/2/1991" } },
    ],
    { extra_tags: ["Lead"] },
  );
  await importRows(client, [row]);
  const later = { first_name: "Dan", custom_fields: { birthday: "5/6/1992" } };
  await importRows(client, [later], { day_first: ["birthday"] });
  expect(reply).toMatchObject({
    custom_field_warnings: ["gone"],
    partial_failure: expect.stringMatching(/Birthday.*Odd/),
  });
  const list = (sql: string) => client.account.all<{ v: string }>(sql).map(({ v }) => v);
  expect(list("SELECT value AS v FROM custom_field_values ORDER BY v")).toEqual([
    "1990-04-03",
    "1991-02-28",
    "1992-06-05",
  ]);
  expect(list("SELECT street AS v FROM contact_addresses")).toEqual(["1 Main St", "1 Main St"]);
  expect(
    list(
      `SELECT DISTINCT t.name AS v FROM contact_tags l JOIN tags t ON t.id = l.tag_id ORDER BY 1`,
    ),
  ).toEqual(["Lead", "VIP", "imported · Fair"]);
  expect(
    list(`SELECT s.name AS v FROM contacts c JOIN contact_statuses s ON s.id = c.status_id
          WHERE c.email = 'a@b.co'`),
  ).toEqual(["Warm"]);
  expect(
    list("SELECT name AS v FROM events WHERE name NOT LIKE 'tag%' AND name <> 'contact.imported'"),
  ).toEqual([]);
});

test("a whole address becomes the main one in place of another city, until the import is undone", async () => {
  const client = await testService().signUp();
  const batch_id = "0190d5a0-0000-7000-8000-000000000001";
  const main = () =>
    client.account
      .all<{ city: string }>(
        "SELECT city FROM contact_addresses WHERE is_primary = 1 AND deleted_at IS NULL",
      )
      .map(({ city }) => city);
  const ada = { first_name: "Ada", email: "ada@x.test" };
  await importRows(client, [{ ...ada, address: { city: "Guelph" } }]);
  const address = { street: "12 Main St", city: "Toronto" };
  await importRows(client, [{ ...ada, address }], { batch_id });
  expect(main()).toEqual(["Toronto"]);
  const undo = () => client.call<UndoneReply>("POST", `/batches/${batch_id}/undo`);
  while ((await undo()).body.more);
  expect(main()).toEqual(["Guelph"]);
});

test("a half address is completed, and another street stays another", async () => {
  const client = await testService().signUp();
  const streets = async (street: string) => {
    const address = { street, city: "Leeds" };
    await importRows(client, [{ first_name: "Ada", email: "ada@x.test", address }]);
    return client.account
      .all<{ street: string }>("SELECT street FROM contact_addresses ORDER BY created_at, id")
      .map((row) => row.street);
  };
  expect(await streets("High St")).toEqual(["High St"]);
  expect(await streets("12 High Street")).toEqual(["12 High Street"]);
  expect(await streets("Flat 4, 12 High St")).toEqual(["Flat 4, 12 High St"]);
  expect(await streets("Flat 4")).toHaveLength(1);
  expect(await streets("Hauptstr. 1")).toHaveLength(2);
  expect(await streets("Neue Hauptstr. 1")).toHaveLength(3);
});

test("people found in the mailbox may have no more than an address", async () => {
  const client = await testService().signUp();
  const person = { first_name: null, last_name: null, email: "ada.o@example.com", source: "Email" };
  expect(await importRows(client, [person])).toMatchObject({ created: 1, named_by_phone: 0 });
  expect(people(client)).toMatchObject([{ first_name: "ada.o", source: "Email" }]);
});

test("a company of which only the number is known is called by its name", async () => {
  const client = await testService().signUp();
  const rows = [{ company: "Bois SARL", phone: "+33556555125" }];
  expect(await preview(client, rows)).toMatchObject({ create: 1, named_by_phone: 0 });
  expect(await importRows(client, rows)).toMatchObject({ created: 1, named_by_phone: 0 });
  expect(await importRows(client, rows)).toMatchObject({ created: 0, updated: 1 });
  expect(people(client)).toMatchObject([{ first_name: "Bois SARL", last_name: null }]);
});

test("a repeated request is done once, and a refused one stores nothing", async () => {
  const client = await testService().signUp();
  const again = { request_id: "r1" };
  const first = await importRows(client, [{ first_name: "Ada" }], again);
  expect(await importRows(client, [{ first_name: "Ada" }], again)).toEqual(first);
  const refused = await client.call("POST", "/import/contacts", {
    rows: [{ first_name: "Ben" }, { first_name: "Cas", notes: "x".repeat(200_001) }],
    custom_name: "Fair",
  });
  expect(refused).toMatchObject({
    status: 400,
    body: { message: "Row 2 notes is longer than 200,000 characters." },
  });
  expect(people(client)).toHaveLength(1);
});

test("two imports can begin at the same moment", async () => {
  const client = await testService().signUp();
  const begin = (first_name: string) => importRows(client, [{ first_name }], { is_first: true });
  const replies = await Promise.all([begin("Ada"), begin("Ben")]);
  expect(replies).toMatchObject([{ created: 1 }, { created: 1 }]);
});

test("a preview lists the contacts whose name changes", async () => {
  const client = await testService().signUp();
  await importRows(client, [{ first_name: "Ada", last_name: "Long", email: "ada@x.test" }]);
  const rows = [{ first_name: "Ben", last_name: "Short", email: "ada@x.test" }];
  expect((await preview(client, rows)).renamed).toEqual([{ from: "Ada Long", to: "Ben Short" }]);
  const same = [{ first_name: "ADA", last_name: "LONG", email: "ada@x.test", city: "Leeds" }];
  expect((await preview(client, same)).renamed).toEqual([]);
});

test.each([
  ["Ellie|Wood", "Ellie|Wood Teddy", "Ellie|Wood"],
  ["Ellie|Wood", "Ellie Marie|Wood", "Ellie|Wood"],
  ["Ellie|", "Ellie|Wood", "Ellie|Wood"],
  ["J.|Wood", "Jane|Wood Teddy", "Jane|Wood"],
  ["Anna Maria|Roy", "Anna|Maria Roy", "Anna|Maria Roy"],
  ["ada|", "Ada|Long", "Ada|Long"],
  ["Long|", "Ada|Long", "Ada|Long"],
  ["Ada|Long", "Ada|Short", "Ada|Short"],
])("the stored name %j and the imported one %j become %j", async (stored, imported, expected) => {
  const client = await testService().signUp();
  for (const name of [stored, imported, imported]) {
    const [first_name, last_name] = name.split("|");
    await importRows(client, [{ first_name, last_name, email: "ada@x.test" }]);
  }
  const [{ first_name, last_name } = {} as ContactRecord] = people(client);
  expect(`${first_name}|${last_name ?? ""}`).toBe(expected);
});
