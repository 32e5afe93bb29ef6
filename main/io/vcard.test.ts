import { expect, test } from "vitest";
import { cpuTimeOf } from "../../domain/testing.ts";
import { isVcardText, readVcardRows, VCARD_CSV_HEADER } from "./vcard.ts";

function read(...lines: string[]): Record<string, string>[] {
  const [header = [], ...rows] = readVcardRows(lines.join("\r\n"));
  expect(header).toEqual(VCARD_CSV_HEADER);
  return rows.map((row) =>
    Object.fromEntries(row.flatMap((cell, i) => (cell ? [[header[i], cell]] : []))),
  );
}

const card = (...lines: string[]) => read("BEGIN:VCARD", ...lines, "END:VCARD")[0];

test("a vCard is recognised by its first words", () => {
  expect(isVcardText("\ufeff\n begin:vcard\n")).toBe(true);
  expect(isVcardText("BEGIN:VCARDS,Email\n")).toBe(false);
});

test.each<[string, string[], Record<string, string> | undefined]>([
  [
    "a whole card",
    [
      "VERSION:3.0",
      "N:Okafor;Ada;Ngozi;Dr.;",
      "ORG:Okafor\\, Sons;Sales",
      "TITLE:Owner",
      "ADR;TYPE=home:;;1 First St;Lyon;;;France",
      "ADR;TYPE=work,pref:PO 1;Floor 2;5 Main St\\nBack door;Leeds;West Yorks;LS1;UK",
      "NOTE:Met at the fair\\; likes tea\\nCall in May",
    ],
    {
      "First name": "Ada Ngozi",
      "Last name": "Okafor",
      Company: "Okafor, Sons",
      Title: "Owner",
      Street: "5 Main St, Back door, Floor 2",
      City: "Leeds",
      Province: "West Yorks",
      "Postal code": "LS1",
      Country: "UK",
      Notes: "Met at the fair; likes tea\nCall in May\n1 First St, Lyon, France",
    },
  ],
  [
    "a folded line, and a colon inside a quoted parameter",
    ['EMAIL;X-LABEL="a:b":ada@exa', " mple.com"],
    { Email: "ada@example.com" },
  ],
  [
    "the preferred address of a group",
    ["EMAIL:one@example.com", "item1.EMAIL;type=internet;type=pref:mailto:two@example.com"],
    { Email: "two@example.com", Notes: "one@example.com" },
  ],
  [
    "phones: no fax, mobile first, each once",
    [
      "TEL;FAX:1",
      "TEL;WORK;VOICE:2",
      "TEL;PREF=1:tel:3",
      "TEL;TYPE=cell:+1 415-555-0104",
      "TEL;TYPE=cell,voice:4155550104",
    ],
    { Phone: "+1 415-555-0104", "Phone 2": "3", Notes: "2" },
  ],
  [
    "quoted-printable text over a soft line break",
    ["NOTE;ENCODING=QUOTED-PRINTABLE;CHARSET=UTF-8:caf=C3=A9 =", "du  coin"],
    { Notes: "café du  coin" },
  ],
  ["the same letter in Latin-1", ["NOTE;QUOTED-PRINTABLE:caf=E9"], { Notes: "café" }],
  [
    "a name in the character set of an older phone",
    ["N;CHARSET=windows-1250;ENCODING=QUOTED-PRINTABLE:=8A=9Dastn=FD;Jan"],
    { "First name": "Jan", "Last name": "Šťastný" },
  ],
  ["a company without a person", ["FN:Acme", "ORG:Acme;"], { Company: "Acme" }],
  ["one word as a full name", ["FN:Cher"], { "First name": "Cher" }],
  ["nothing of use", ["VERSION:4.0", "X-THING:1", "no colon here"], undefined],
])("%s", (_, lines, expected) => {
  expect(card(...lines)).toEqual(expected);
});

test("empty and incomplete cards are skipped", () => {
  const rows = read(
    "BEGIN:VCARD",
    "FN:One",
    "END:VCARD",
    "BEGIN:VCARD",
    "END:VCARD",
    "FN:Outside",
    "BEGIN:VCARD",
    "FN:Lost",
    "begin:vcard",
    "FN:Two",
    "end:vcard",
    "BEGIN:VCARD",
    "FN:Open",
  );
  expect(rows).toEqual([{ "First name": "One" }, { "First name": "Two" }]);
});

test("a card with very large photos is read quickly", async () => {
  const folded = ` ${"A".repeat(76)}=\r\n`.repeat(130_000);
  const photo = `PHOTO;ENCODING=b:\r\n${folded}PHOTO:${"A".repeat(10_000_000)}`;
  const read = () =>
    expect(card("FN:Ada", photo, "TEL:1")).toEqual({ "First name": "Ada", Phone: "1" });
  expect(await cpuTimeOf(read)).toBeLessThan(3_000);
});
