import { expect, test } from "vitest";
import { cpuTimeOf } from "../testing.ts";
import { mapImportRow, normalizeImportEmail, prepareImportRow } from "./contacts.ts";
import { guessImportTarget, resolveColumnMap } from "./targets.ts";

test.each([
  ["<MAILTO:Ada@Example.com>", "ada@example.com"],
  ["\ufeffada%40example.com\u00a0", "ada@example.com"],
  ["info@пример.рф", "info@пример.рф"],
  ["100%@example.com", "100%@example.com"],
  ["ada@example", null],
  ["ada@example.com, ben@example.com", null],
  [`${"a".repeat(250)}@b.co`, null],
  [null, null],
])("the address %j is compared as %j", (written, expected) => {
  expect(normalizeImportEmail(written)).toBe(expected);
});

test("an empty column doesn't replace another one for the same field, and notes and tags are joined", () => {
  const cells = ["Ada Reyes", "555 0100", "", "", "tall", "vip", "wants oak", "Roof"];
  const columns = ["name", "phone", "phone", "last_name", "notes", "tag", "notes", "tag"];
  const record = mapImportRow(cells, columns);
  expect(Object.fromEntries(record)).toEqual({
    first_name: "Ada",
    last_name: "Reyes",
    phone: "555 0100",
    notes: "tall\nwants oak",
    tag: "vip;Roof",
  });
});

test("what other programs write into empty cells replaces nothing", () => {
  const columns = ["company", "company", "phone", "last_name", "addr_postal", "city", "cf:dog"];
  const cells = ["Acme", "N/A", "NULL", "Null", "'02108", "'s-Hertogenbosch", "-"];
  expect(Object.fromEntries(mapImportRow(cells, columns))).toEqual({
    company: "Acme",
    first_name: null,
    last_name: "Null",
    addr_postal: "02108",
    city: "'s-Hertogenbosch",
    "cf:dog": "-",
  });
});

test.each([
  ["First name, Last name, Full name", "Mary Ann, Smith, Mary Ann Smith", "Mary Ann | Smith"],
  ["Full name, First name, Last name", "Mary Ann Smith, Mary Ann, ", "Mary Ann | Smith"],
  ["First name, Last name, Full name", "Ann Lee, , Ann Lee", "Ann | Lee"],
  ["Name, Customer", "Ann Lee, Fox Ltd.", "Ann | Lee | Fox Ltd."],
  ["Name, Customer", "Ann Lee, Ben Fox", "Ann | Lee"],
  ["Name, Customer", ", Ben Fox", "Ben | Fox"],
  ["Name, Contact name", "Acme Ltd, Ann Lee", "Ann | Lee | Acme Ltd"],
  ["Name, Contact name", "Acme LLC, ", "Acme | LLC"],
  ["Ragione sociale, Referente", "Verdi Anna, Anna Verdi", "Anna | Verdi"],
  ["Ragione sociale, Nome, Cognome", "Verdi Anna, Anna, Verdi", "Anna | Verdi"],
  ["Ragione sociale, Nome, Cognome", "Verdi SRL, Anna, Verdi", "Anna | Verdi | Verdi SRL"],
  ["Name, Company", "Acme Ltd, Acme Ltd", "Acme | Ltd | Acme Ltd"],
])("the columns %j with %j name %j", (titles, cells, names) => {
  const headers = titles.split(", ");
  const targets = headers.map((header) =>
    header === "Nome" ? "First name" : guessImportTarget(header),
  );
  const record = mapImportRow(
    cells.split(", "),
    resolveColumnMap(headers, Object.fromEntries(targets.entries())),
  );
  const found = ["first_name", "last_name", "company"].map((key) => record.get(key));
  expect(found.filter(Boolean).join(" | ")).toBe(names);
});

test("one column is enough to opt out, whatever the other columns say", () => {
  const headers = ["Email Opt Out", "Do Not Call", "Opted out"];
  const columns = resolveColumnMap(headers, { 0: "Opted out", 1: "Opted out", 2: "Opted out" });
  const read = (...cells: string[]) => mapImportRow(cells, columns).get("opted_out");
  expect(read("yes", "no", "")).toBe("email");
  expect(read("1", "TRUE", "no")).toBe("email; sms");
  expect(read("No", "0", "false")).toBeNull();
  expect(read("", "", "x")).toBe("sms; email");
});

test("the last address with a street is used, and the other goes to the notes", () => {
  const columns = ["addr_street", "city", "addr_country", "addr_street", "city", "addr_country"];
  const read = (...cells: string[]) => Object.fromEntries(mapImportRow(cells, columns));
  expect(read("1 King St", "Toronto", "", "", "Guelph", "Canada")).toEqual({
    addr_street: "1 King St",
    city: "Toronto",
    notes: "Guelph, Canada",
    first_name: null,
    last_name: null,
  });
  expect(read("1 King St", "Toronto", "Canada", "5 Elm Rd", "Guelph", "")).toMatchObject({
    addr_street: "5 Elm Rd",
    city: "Guelph",
    notes: "1 King St, Toronto, Canada",
  });
  expect(read("", "", "", "", "Guelph", "")).toMatchObject({ city: "Guelph" });
  expect(read("1 King St", "Toronto", "", "5 Elm Rd", "", "")).toMatchObject({
    addr_street: "1 King St",
    notes: "5 Elm Rd",
  });
});

test.each([
  ["Straße, Hausnummer, Ort", "Hauptstr., 5, Köln", "Hauptstr. 5"],
  ["Street number, Street name, Suite", "12, Main St, Suite 4", "12 Main St, Suite 4"],
  ["Address 2, City", "12 Main St, Toronto", "12 Main St"],
  ["Straat, Huisnummer, Toevoeging", "Kerkweg, 7, a", "Kerkweg 7 a"],
  ["Address, Address 2, House number", "Kerkweg, Hof, 7", "Kerkweg 7, Hof"],
  ["physical_address1, physical_suburb", "12 High St, Parnell", "12 High St, Parnell"],
])("the columns %j with %j become the street %j", (titles, cells, addr_street) => {
  const headers = titles.split(", ");
  const guessed = headers.map((header) => [header, guessImportTarget(header)]);
  const record = mapImportRow(
    cells.split(", "),
    resolveColumnMap(headers, Object.fromEntries(guessed)),
  );
  expect(Object.fromEntries(record)).toMatchObject({ addr_street });
  expect(record.get("notes")).toBeUndefined();
});

test("the address for invoices is used if there is no other, and noted if it differs", () => {
  const headers = ["Adresse", "Ville", "Adresse de facturation", "Ville de facturation"];
  const targets = headers.map((header) => [header, guessImportTarget(header)]);
  const columns = resolveColumnMap(headers, Object.fromEntries(targets));
  const read = (...cells: string[]) => {
    const record = mapImportRow(cells, columns);
    return ["addr_street", "city", "notes"].map((key) => record.get(key));
  };
  const [street, city] = ["1 rue A", "Lyon"] as const;
  expect(read(street, city, street, city)).toEqual([street, city, undefined]);
  expect(read(street, city, "9 rue B", "Pau")).toEqual([street, city, "9 rue B, Pau"]);
  expect(read("", "", street, city)).toEqual([street, city, undefined]);
  const whole = resolveColumnMap(["Adresse", "Rechnungsadresse"], { 0: "Address", 1: "Address" });
  expect(mapImportRow(["Ring 1, Bonn", "Weg 2, Bonn"], whole).get("addr_street")).toBe(
    "Ring 1, Bonn",
  );
});

test("further email addresses fill an empty one, otherwise they go to the notes", () => {
  const headers = ["Work email", "Email", "Alternate email"];
  const columns = resolveColumnMap(headers, { 0: "Email", 1: "Email", 2: "Email" });
  const read = (...cells: string[]) => {
    const row = prepareImportRow(mapImportRow(cells, columns));
    return [row?.email, row?.notes];
  };
  expect(read("b@x.test", "a@x.test", "c@x.test")).toEqual(["a@x.test", "b@x.test\nc@x.test"]);
  expect(read("b@x.test", "", "b@x.test")).toEqual(["b@x.test", null]);
});

test("phone numbers without a free field go to the notes", () => {
  const columns = ["phone_secondary", "phone_secondary", "phone", "phone"];
  const read = (...cells: string[]) => prepareImportRow(mapImportRow(cells, columns));
  const [a, b, c, d] = ["555 0101", "555 0102", "555 0103", "555 0104"] as const;
  expect(read(a, b, "")).toMatchObject({ phone: a, phone_secondary: b, notes: null });
  expect(read(a, b, c)).toMatchObject({ phone: c, phone_secondary: b, notes: a });
  expect(read(a, b, c, d)).toMatchObject({ phone: d, phone_secondary: b, notes: `${a}\n${c}` });
});

test("a third number uses the empty field, otherwise it goes to the notes", () => {
  const headers = ["Phone 1", "Business Phone", "Phone 3 - Value", "Other Phone"];
  const guessed = headers.map((header) => [header, guessImportTarget(header)]);
  const columns = resolveColumnMap(headers, Object.fromEntries(guessed));
  const read = (...cells: string[]) => prepareImportRow(mapImportRow(cells, columns));
  const [a, b, c, d] = ["555 0101", "555 0102", "555 0103", "555 0104"] as const;
  expect(read(a, b, c, d)).toMatchObject({ phone: a, phone_secondary: b, notes: `${c}\n${d}` });
  expect(read(a, "", c, d)).toMatchObject({ phone: a, phone_secondary: c, notes: d });
});

test.each([
  [["info@a.test", "", "Müller"], "", "Müller"],
  [["info@a.test", "", ""], "info", null],
])("the first name of %j is %j", ([email, first, last], first_name, last_name) => {
  const record = mapImportRow([email, first, last] as string[], [
    "email",
    "first_name",
    "last_name",
  ]);
  expect(prepareImportRow(record)).toMatchObject({ first_name, last_name });
});

test("a number that a spreadsheet has shortened goes to the notes and identifies nobody", () => {
  const rounded = new Map([["phone", "4.16555E+09"]]);
  expect(prepareImportRow(rounded)).toBeNull();
  expect(prepareImportRow(new Map([...rounded, ["first_name", "Ada"]]))).toMatchObject({
    phone: null,
    notes: "4.16555E+09",
  });
});

test.each([
  [["Jan de Wit", "van der", "Berg"], ["name", "last_name", "last_name"], "van der Berg"],
  [["García", "Márquez"], ["last_name", "last_name"], "García Márquez"],
  [["Long", "Long"], ["last_name", "last_name"], "Long"],
])("the parts %j in the columns %j become the last name %j", (cells, columns, last_name) => {
  expect(Object.fromEntries(mapImportRow(cells, columns))).toMatchObject({ last_name });
});

test.each([
  ["0171 5550123", "Deutschland", "+491715550123"],
  ["06 12 34 56 78", "FR", "+33612345678"],
  ["0171 5550123", "D", "+491715550123"],
  ["98765 43210", "India", "+919876543210"],
  ["+1 416 555 0101", "Pays-Bas", "+14165550101"],
  ["n/a", "Nederland", "n/a"],
  ["0171 5550123", "constructor", "0171 5550123"],
])("the number %j of somebody in %j becomes %j", (written, country, phone) => {
  const record = new Map([
    ["phone", written],
    ["addr_country", country],
  ]);
  expect(prepareImportRow(record)).toMatchObject({ phone });
});

test("the first of several addresses in a cell is used, and the others go to the notes", () => {
  const row = (email: string) => prepareImportRow(new Map([["email", email]]));
  expect(row("ada@a.test ::: ada@b.test")).toMatchObject({
    email: "ada@a.test",
    first_name: "ada",
    notes: "ada@b.test",
  });
  expect(row("Ada Lee <ada@a.test> (work)")).toMatchObject({ email: "ada@a.test", notes: null });
  expect(row("ada at a.test")).toBeNull();
});

test.each([
  ["020 7946 0018 / 07700 900318", null, "020 7946 0018", "07700 900318", null],
  ["020 7946 0018 ::: 07700 900318", "555-0100", "020 7946 0018", "555-0100", "07700 900318"],
  ["555 0101, 555 0102, 555 0103", null, "555 0101", "555 0102", "555 0103"],
  ["020 7946 0123/4", null, "020 7946 0123/4", null, null],
  ["0171/123 4567", null, "0171/123 4567", null, null],
  ["(415) 555-0100", "+1 415 555 0100", "(415) 555-0100", null, null],
  ["4.165550123E+9", "4,17E+09", "4165550123", null, "4,17E+09"],
])(
  "the numbers %j and %j become %j and %j, and %j goes to the notes",
  (first, second, phone, phone_secondary, notes) => {
    const record = new Map([
      ["phone", first],
      ["phone_secondary", second],
    ]);
    expect(prepareImportRow(record)).toMatchObject({ phone, phone_secondary, notes });
  },
);

test("a number with thousands of spaces doesn't slow down the import", async () => {
  const prepare = () => prepareImportRow(new Map([["phone", `1${"\t".repeat(60_000)}2`]]));
  expect(await cpuTimeOf(prepare)).toBeLessThan(1_000);
});
