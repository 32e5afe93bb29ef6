import { expect, test } from "vitest";
import { withTypedTags } from "./extra-tags.ts";
import { guessMapping } from "./guess-mapping.ts";
import {
  guessSkipped,
  mappingState,
  missingColumn,
  skippedColumnsText,
  toImportMapping,
} from "./mapping.ts";

test.each([
  [["Name", "Phone 2"], "Map at least one column to Email or Phone"],
  [["Last name", "Email"], "Map at least one column to Name or First name"],
  [["cf:score", "Skip column"], "Map at least one column to Name or First name"],
  [["First name", "Phone", "Skip column"], undefined],
])("with columns mapped to %j, the user is told %j", (mapping, missing) => {
  expect(missingColumn(mappingState(mapping))).toBe(missing);
});

test.each([
  ["Customer, Tel., Mobile, E-mail", "Name, Phone 2, Phone, Email"],
  ["Mobile, Work phone, Phone", "Phone, Phone 2, Phone 2"],
  [
    "Straße geschäftlich, Ort privat, Telefon geschäftlich, Telefon privat, Mobiltelefon, Fax privat",
    "Address, City, Phone 2, Phone 2, Phone, Skip column",
  ],
  ["Firma, Ansprechpartner, E-Mail 2, E-Mail", "Company, Name, Notes, Email"],
  [
    "Guest First Name, Guest Last Name, Mobile Phone Number, Main Phone, Phone type",
    "First name, Last name, Phone, Phone 2, Skip column",
  ],
  [
    "Full Name, Street 1, Street 2, Ship City, Ship Zipcode",
    "Name, Address, Address, City, Postal code",
  ],
  ["Rue (bureau), Pays/Région (domicile), Tél. mobile", "Address, Country, Phone"],
  [
    "Home Address, Work ZipCode, Mailing City, Work Email, Billing Company",
    "Address, Postal code, City, Skip column, Company",
  ],
])("the headers %j are mapped to %j", (headers, targets) => {
  expect(guessMapping(headers.split(", "), [])).toEqual(targets.split(", "));
});

test.each([
  ["Mail, Name", ["ana@b.test, Ana", ", Ben"], "Email, Name"],
  ["Mail, E-mail, Name", ["yes, ana@b.test, Ana"], "Skip column, Email, Name"],
  ["Contact data, Nr, Ref", ["Ana, 0171 1234567, 2027-03-12"], "Skip column, Phone, Skip column"],
  ["Name, Email, Billing Name", ["#1001, ana@b.test, Ana"], "Skip column, Email, Name"],
  ["Name, Ad, Office", ["Ana, Radio, Lyon"], "Name, Skip column, Skip column"],
  ["Ad, Soyad, Office", ["Ana, Reyes, 0532 123 45 67"], "First name, Last name, Phone 2"],
  ["Vorname, Name, E-Mail-Adresse, Straße", [], "First name, Last name, Email, Address"],
  ["Nom, Prénom, Téléphone, Courriel", [], "Last name, First name, Phone, Email"],
  ["Nom du client, Prénom, Tél. fixe, Commune", [], "Last name, First name, Phone 2, City"],
  ["First name, Title, Job Title", [], "First name, Skip column, Position"],
  ["Name, First name, Last name", [], "Name, First name, Last name"],
  ["Name, Client", ["Ann Lee, Kauri Legal", "Ben Fox, "], "Name, Company"],
  ["Kunde, Vorname, Nachname", ["Kühn GmbH, Ute, Kühn"], "Company, First name, Last name"],
  ["Customer, Contact", ["Lee Wood, Ann Lee", "Ben Fox, "], "Name, Name"],
  ["Customer, Contact", ["Lee Wood, Ann Lee", "Fox, Ben Fox"], "Name, Name"],
  ["Name, Contact", ["Acme Ltd, Ann Lee", "Ray & Sons, Ben Ray"], "Company, Name"],
  ["Name, Contact person", ["Mia Lee, Ann Lee", "Tom Ray, Ben Ray"], "Name, Name"],
  ["Name, Home, Work", ["Ann Lee, 416 555 0101, Acme"], "Name, Phone, Skip column"],
  ["Title, Name", ["Mrs, Ann Lee", "Dr., Ben Fox"], "Skip column, Name"],
  ["Title, Name", ["Dr., Ben Fox"], "Position, Name"],
  ["Name, Home Email, Work Email", ["Ann, a@x.test, b@x.test"], "Name, Email, Email"],
  ["Name, Email, Spouse email", ["Ann, a@x.test, b@x.test"], "Name, Email, Skip column"],
  ["Name, List Status, Order status", ["Ann, Unsubscribed, Paid"], "Name, Opted out, Skip column"],
  ["Nom, Statut global, Statut client", ["Ann, Désabonné, Actif"], "Name, Opted out, Skip column"],
  ["Name, Phone #", ["Ann Lee, 416-555-0101"], "Name, Phone"],
  ["Name, Home Phone #s, Cell #", ["Ann, 4165550101, 4165550102"], "Name, Phone 2, Phone"],
  ["Name, Billing City, Billing Code", ["Ann Lee, Leeds, LS1 1AA"], "Name, City, Postal code"],
  ["Name, Customer", ["Ann Lee, Yes", "Ben Fox, No"], "Name, Skip column"],
  ["Name, Customer", ["Ann Lee, C-1001"], "Name, Skip column"],
  ["Customer, Contact", ["Ann Lee, 416-555-0101"], "Name, Phone"],
  ["Customer name, Contact first name", ["Lee Wood, Ann"], "Last name, First name"],
  [
    "Owner, Owner email, Tenant, Tenant email, Tenant cell",
    ["Ann, ann@x.test, Ben, ben@x.test, (416) 555-0102"],
    "Skip column, Skip column, Skip column, Skip column, Skip column",
  ],
  ["Name, A, B", ["Ann, +14165550101, +14165550102", "Ben, N/A, "], "Name, Phone, Skip column"],
  ["Streetname, Address 2, Number, Extension", [], "Address, Address, Address, Address"],
])("the headers %j above the rows %j are mapped to %j", (headers, rows, targets) => {
  const cells = rows.map((row) => row.split(", "));
  expect(guessMapping(headers.split(", "), [], cells)).toEqual(targets.split(", "));
});

test("a custom field gets its column, whatever the cells contain", () => {
  const custom = [{ value: "cf:office", name: "Office" }];
  expect(guessMapping(["Name", "Office"], custom, [["Ana", "Lyon"]])).toEqual([
    "Name",
    "cf:office",
  ]);
});

test("a custom field with a hyphen or a point gets a column only if nothing else does", () => {
  const custom = [
    { value: "cf:mail", name: "E-Mail" },
    { value: "cf:number", name: "Nr." },
    { value: "cf:client", name: "Mandanten-Nr." },
  ];
  expect(guessMapping(["Mandanten-Nr.", "E-Mail", "Straße", "Nr."], custom)).toEqual([
    "cf:client",
    "Email",
    "Address",
    "Address",
  ]);
});

test("custom fields that load late are only used for skipped columns", () => {
  const custom = [
    { value: "cf:score", name: "Score" },
    { value: "cf:source", name: "Source" },
  ];
  const mapping = guessSkipped(
    ["Name", "Skip column", "Source", "Company"],
    ["Name", "score", "Source", "Score"],
    custom,
  );
  expect(mapping).toEqual(["Name", "cf:score", "Source", "Company"]);
  expect(toImportMapping(["Name", "Skip column", "cf:score"])).toEqual({
    0: "Name",
    2: "cf:score",
  });
});

test("the first ten skipped columns are named, unless they are empty", () => {
  const headers = ["Name", "Dog", "Fax", "Breed", "", ..."ABCDEFGHI"];
  const mapping = ["Name", ...headers.slice(1).map(() => "Skip column")];
  expect(skippedColumnsText(mapping, headers, [2])).toMatch(/"Dog", "Breed", .*"H" and 1 more\./);
  expect(skippedColumnsText(mapping, headers, [...headers.keys()])).toBe("");
});

const nine = [..."123456789"];

test.each([
  [[], "vip, Lead;vip", ["vip", "Lead"]],
  [["vip", "Lead"], "LEAD", ["vip", "Lead"]],
  [nine, "a, b, c", [...nine, "a"]],
  [["vip"], " ,; ", null],
  [[], "x".repeat(60), ["x".repeat(50)]],
])("with the tags %j, typing %j gives %j", (tags, typed, next) => {
  expect(withTypedTags(tags, typed)).toEqual(next);
});
