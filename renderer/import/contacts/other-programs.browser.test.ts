/** Files as other programs write them go through the wizard as proposed, twice, without a change by hand. */
import { expect, test } from "vitest";
import type { SuppressionsReply } from "../../../domain/api/email.ts";
import type { OptOutsReply } from "../../../domain/api/texts.ts";
import type { CustomImportTarget } from "../../../domain/import/targets.ts";
import { dataDesktop } from "../../../main/io/testing.ts";
import { guessMapping } from "./guess-mapping.ts";
import { toImportMapping } from "./mapping.ts";

async function startDesktop() {
  const { api, client } = await dataDesktop();
  const stored = () =>
    client.account.all<Record<string, unknown>>(
      `SELECT trim(concat_ws(' ', first_name, last_name)) AS name, email, phone, phone_secondary AS phone2, notes,
         (SELECT group_concat(concat_ws(', ', street, city, province, postal_code), ' | ' ORDER BY is_primary DESC, created_at)
          FROM contact_addresses a WHERE a.contact_id = c.id AND a.deleted_at IS NULL) AS address,
         (SELECT name FROM companies WHERE id = company_id) AS company
       FROM contacts c WHERE deleted_at IS NULL ORDER BY rowid`,
    );
  return {
    client,
    stored,
    /** Imports the file twice, because the second time may change nothing. */
    async importTwice(lines: string[], custom: CustomImportTarget[] = []) {
      const buffer = Buffer.from(lines.join("\n"));
      const { headers, rows } = await api.import.previewBuffer(buffer, "list.csv");
      const mapping = toImportMapping(guessMapping(headers, custom, rows));
      const run = () => api.import.fileBuffer(buffer, "list.csv", mapping);
      const first = await run();
      const after = stored();
      expect(await run()).toMatchObject({ created: 0 });
      expect(stored()).toEqual(after);
      return first;
    },
  };
}

test("people who refused newsletters in another program get none, but still get texts", async () => {
  const { client, importTwice } = await startDesktop();
  await importTwice([
    "Name,Email,Phone,Accepts Email Marketing,UNSUB_TIME,Accepts SMS Marketing",
    "Ada,ada@x.test,416-555-0101,yes,,no",
    "Ben,ben@x.test,416-555-0102,no,,no",
    "Cleo,cleo@x.test,416-555-0103,,2026-05-01 10:00:00,",
    "Dan,dan@x.test,416-555-0104,,,",
  ]);
  await importTwice([
    "Email,First Name,Status",
    "eva@x.test,Eva,active",
    "fay@x.test,Fay,unsubscribed",
  ]);
  // The preview, from which columns are guessed, shows five rows only.
  const active = ["1", "2", "3", "4", "5"].map((name) => `${name}@x.test,${name},active`);
  await importTwice(["Email,First Name,Status", ...active, "gil@x.test,Gil,unsubscribed"]);
  await client.call("POST", "/custom-fields", {
    entity_type: "contact",
    name: "Newsletter",
    type: "text",
  });
  await importTwice(
    ["Email,First Name,Newsletter", "hal@x.test,Hal,no", "ida@x.test,Ida,yes"],
    [{ value: "cf:newsletter", name: "Newsletter" }],
  );
  const values = client.account.all<{ value: string }>("SELECT value FROM custom_field_values");
  expect(values.map(({ value }) => value)).toEqual(["no", "yes"]);
  const { suppressions } = (await client.call<SuppressionsReply>("GET", "/email-suppressions"))
    .body;
  const refused = ["ben@x.test", "cleo@x.test", "fay@x.test", "gil@x.test", "hal@x.test"];
  expect(suppressions.map(({ email }) => email)).toEqual(refused);
  expect((await client.call<OptOutsReply>("GET", "/sms-optouts")).body.optouts).toEqual([]);
});

test("a second address line continues the street", async () => {
  const { stored, importTwice } = await startDesktop();
  for (const [headers, cells] of [
    ["Address 1,Address 2,City,Zip", "12 Main St,Suite 4,Toronto,M4B 1B3"],
    ["Street Address,City,Zip,Street Address 2", "12 Main St,Toronto,M4B 1B3,Suite 4"],
  ]) {
    await importTwice([
      `Name,Email,${headers}`,
      `Ada,ada@x.test,${cells}`,
      "Ben,ben@x.test,5 Elm Rd,,,",
    ]);
  }
  expect(stored()).toMatchObject([
    { address: "12 Main St, Suite 4, Toronto, M4B 1B3", notes: null },
    { address: "5 Elm Rd", notes: null },
  ]);
});

test.each([
  [
    "Név;E-mail;Mobil;Irányítószám;Város;Utca",
    "Nagy Anna;anna@x.test;06 30 123 4567;1051;Budapest;Fő utca 1",
    { name: "Anna Nagy", phone: "+36301234567", address: "Fő utca 1, Budapest, 1051" },
  ],
  [
    "Nome;E-mail;Celular;Endereço;Número;Complemento;Cidade;Estado;CEP",
    "Ana Lima;ana@x.test;+55 11 91234-5678;Rua A;12;Apto 4;Santos;SP;01000-000",
    {
      name: "Ana Lima",
      phone: "+5511912345678",
      address: "Rua A 12, Apto 4, Santos, SP, 01000-000",
    },
  ],
  [
    "*ContactName;EmailAddress;POAddressLine1;POCity;POPostalCode;PhoneNumber;MobileNumber",
    "Ada Long;ada@x.test;12 High St;Leeds;LS1 1AA;+44 113 245 6789;+44 7911 123456",
    {
      name: "Ada Long",
      phone: "+447911123456",
      phone2: "+441132456789",
      address: "12 High St, Leeds, LS1 1AA",
    },
  ],
  [
    "EMAIL;PRENOM;NOM;SMS;ADDED_TIME",
    "ada@x.test;Ada;Long;33612345678;02-01-2026",
    { name: "Ada Long", phone: "+33612345678", phone2: null },
  ],
  [
    "Firstname;LastnamePreposition;Lastname;E-Mail;Streetname;Address 2;Number;Extension;Zipcode;City",
    "Jan;de;Vries;jan@x.test;Dorpsstraat;Hof;12;a;3511 AB;Utrecht",
    { name: "Jan de Vries", address: "Dorpsstraat 12 a, Hof, Utrecht, 3511 AB" },
  ],
  [
    "Kunde;Ansprechpartner;Straße/Nr.;PLZ;Ort;Rufnummer Mobil;Rufnummer Festnetz",
    "Kühn GmbH;Ute Kühn;Ringstr. 5;50667;Köln;+49 171 5550101;+49 221 5550101",
    {
      name: "Ute Kühn",
      company: "Kühn GmbH",
      phone: "+491715550101",
      phone2: "+492215550101",
      address: "Ringstr. 5, Köln, 50667",
    },
  ],
  [
    "Nom;Prénom;E-mail;Adresse;Ville;Adresse de facturation;Ville de facturation",
    "Duval;Marta;marta@x.test;5 rue Neuve;Lyon;9 place Haute;Pessac",
    { name: "Marta Duval", address: "5 rue Neuve, Lyon", notes: "9 place Haute, Pessac" },
  ],
  [
    "Ragione Sociale;Nome;Cognome;E-mail;CAP;Comune;Prov",
    "Rossi Legno SRL;;;info@rossi.test;20121;Milano;MI",
    { name: "Rossi Legno SRL", company: "Rossi Legno SRL", address: "Milano, MI, 20121" },
  ],
])("the columns %s are all found", async (headers, row, contact) => {
  const { client, stored, importTwice } = await startDesktop();
  const zone = headers.startsWith("Név") ? "Europe/Budapest" : "Europe/Paris";
  await client.call("PATCH", "/me", { timezone: zone });
  await importTwice([headers, row]);
  expect(stored()).toMatchObject([contact]);
});

test("home and work stay two addresses, and so do those that have a city each", async () => {
  const { stored, importTwice } = await startDesktop();
  await importTwice([
    "First Name,E-mail Address,Business Street,Business Street 2,Business City,Home Street,Home Street 2,Home City",
    "Ada,ada@x.test,12 Main St,Suite 4,Toronto,5 Elm Rd,,Guelph",
    "Ben,ben@x.test,12 Main St,Suite 4,Toronto,,,",
  ]);
  await importTwice([
    "Name,Email,Address,City,Zip,Address 2,City 2,Zip 2",
    "Cleo,cleo@x.test,12 Main St,Toronto,M4B 1B3,5 Elm Rd,Guelph,N1H 2A1",
  ]);
  expect(stored()).toMatchObject([
    { address: "5 Elm Rd, Guelph", notes: "12 Main St, Suite 4, Toronto" },
    { address: "12 Main St, Suite 4, Toronto", notes: null },
    { address: "12 Main St, Toronto, M4B 1B3", notes: "5 Elm Rd, Guelph, N1H 2A1" },
  ]);
});

test("a second list adds numbers and completes addresses, and nothing that was known is lost", async () => {
  const { stored, importTwice } = await startDesktop();
  await importTwice(["Name,Email,Mobile,City", "Ada Long,ada@x.test,416-555-0101,Guelph"]);
  const later = (phone: string, street: string) =>
    importTwice(["Name,Email,Phone,Street,City", `Ada Long,ada@x.test,${phone},${street},Guelph`]);
  await later("416-555-0102", "5 Elm Rd");
  const address = "5 Elm Rd, Unit 2, Guelph";
  const both = { phone: "+14165550102", phone2: "+14165550101" };
  expect(stored()).toMatchObject([{ ...both, address: "5 Elm Rd, Guelph" }]);
  await later("416-555-0101", '"5 Elm Rd, Unit 2"');
  expect(stored()).toMatchObject([{ ...both, address }]);
  await later("416-555-0103", "5 Elm Rd");
  expect(stored()).toMatchObject([
    { phone: "+14165550103", phone2: "+14165550101", notes: "+14165550102", address },
  ]);
});

test("different people stay different", async () => {
  const { stored, importTwice } = await startDesktop();
  const names = () => stored().map(({ name }) => name);
  const customers = [
    ..."Claudia Frank,Claudia Franke,Jan Scholz,Janina Scholz,Eva Roth,Tim Voss,Ina Kern".split(
      ",",
    ),
    ..."Udo Lang,Pia Horn,Max Beck,Kai Wolf,Ute Ernst".split(","),
  ];
  await importTwice(["Name,E-Mail", ...customers.map((name) => `${name},keine@keine.de`)]);
  expect(names()).toEqual(customers);
  await importTwice(["Name,E-Mail", "Jan Scholze,keine@keine.de"]);
  expect(names().slice(customers.length)).toEqual(["Jan Scholze"]);

  const sameNumber = customers.flatMap((name) => [1, 2, 3, 4, 5].map((n) => `${name} ${n}`));
  const till = await startDesktop();
  await till.importTwice(["Name,Phone", ...sameNumber.map((name) => `${name},416-555-0100`)]);
  expect(till.stored()).toHaveLength(60);

  const others = await startDesktop();
  await others.importTwice([
    "Name,Street,City",
    "John Smith,12 Main St,Toronto",
    "John Smith,5 Elm Rd,Toronto",
    "John Smith,12 Main St,Toronto",
  ]);
  expect(others.stored()).toHaveLength(2);
  const list = (...rows: string[]) => others.importTwice(["Name,Email,Phone", ...rows]);
  await list("Ellie Wood,ellie@x.test,416-555-0101", "John Lee,lee@x.test,416-555-0102");
  await list("Ellie Wood Teddy,ellie@x.test,", "Jane Lee,lee@x.test,416-555-0103");
  await list("Mike Roy,roy@x.test,416-555-0104");
  await list("Michael Roy,roy@x.test,416-555-0104");
  expect(others.stored().slice(2)).toMatchObject([
    { name: "Ellie Wood" },
    { name: "John Lee", phone: "+14165550102" },
    { name: "Jane Lee", phone: "+14165550103" },
    { name: "Michael Roy" },
  ]);
});

test("a company's general address is called by the company's name until a person is known", async () => {
  const { stored, importTwice } = await startDesktop();
  const names = () => stored().map(({ name }) => name);
  const list = (...rows: string[]) => importTwice(["Société,Nom,E-mail", ...rows]);
  await list("Façon SARL,,contact@facon.example", "Bois SA,,marie@bois.example", ",,info@x.test");
  expect(names()).toEqual(["Façon SARL", "marie", "info"]);
  await list("Façon SARL,Marta Duval,contact@facon.example");
  expect(names()).toEqual(["Marta Duval", "marie", "info"]);
});
