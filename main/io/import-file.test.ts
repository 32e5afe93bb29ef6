import { deflateRawSync } from "node:zlib";
import * as XLSX from "@e965/xlsx";
import { expect, test } from "vitest";
import type { ImportContactRow } from "../../domain/import/contacts.ts";
import { contactBatches, previewTable } from "./import-file.ts";
import { runInThread } from "./thread.ts";

const file = (content: string | Uint8Array) => ({
  bytes: typeof content === "string" ? Buffer.from(content) : content,
});

test.each<[string, string | Buffer, string[][]]>([
  [
    "a mark before the first header",
    "\ufeffName,City\r\nAda,Łódź\r\n",
    [
      ["Name", "City"],
      ["Ada", "Łódź"],
    ],
  ],
  ["Windows-1252", Buffer.from("Name\nJosé", "latin1"), [["Name"], ["José"]]],
  [
    "UTF-16",
    Buffer.from("\ufeffName\tCity\nAda\tLyon", "utf16le"),
    [
      ["Name", "City"],
      ["Ada", "Lyon"],
    ],
  ],
  [
    "semicolons and empty lines",
    "a;b\n\n1,5;2\n",
    [
      ["a", "b"],
      ["1,5", "2"],
    ],
  ],
  [
    "a first line that only names the separator",
    "sep=;\r\na;b\r\n1;2",
    [
      ["a", "b"],
      ["1", "2"],
    ],
  ],
  [
    "a title above the header",
    "Customers 2026;;\n;;\nName;Email\nAda;a@b.test",
    [
      ["Name", "Email"],
      ["Ada", "a@b.test"],
    ],
  ],
  [
    "the table of a web page",
    Buffer.from(
      "<table><tr><td>Name</td><td>Seen</td></tr><tr><td>José</td><td>03/04/2027</td></tr></table>",
      "latin1",
    ),
    [
      ["Name", "Seen"],
      ["José", "03/04/2027"],
    ],
  ],
  [
    "line breaks and quotes in a cell",
    'a,b\n"x\n""y""",2',
    [
      ["a", "b"],
      ['x\n"y"', "2"],
    ],
  ],
  [
    "contact cards under any name",
    "BEGIN:VCARD\nFN:Ada\nEND:VCARD",
    [expect.arrayContaining(["First name"]), expect.arrayContaining(["Ada"])],
  ],
])("reads %s", async (_, content, [headers, ...rows]) => {
  expect(await previewTable(file(content), 0)).toMatchObject({ headers, rows, total: rows.length });
});

test.each([
  ["an open quote", 'a,b\n\n1,"2\n3,4', /^Row 3 of the file opens/],
  ["text behind a quote", 'a,b\n1,"2"3,\n', /^Row 2 of the file has text behind/],
  ["a picture", "\x89PNG\r\n\0\0", /not text/],
  ["more columns than a page can show", ",".repeat(20_000), /has 20,001 columns/],
])("refuses %s", async (_, content, message) => {
  await expect(previewTable(file(content), 0)).rejects.toThrow(message);
});

function workbook(bookType: "xlsx" | "xls"): Uint8Array {
  const book = XLSX.utils.book_new();
  const people = XLSX.utils.aoa_to_sheet([[" Name", "Phone"], [], ["Ada", 447911123456]]);
  people.C3 = { t: "n", f: "1/0", v: 7, z: "0.00" };
  people.D3 = { t: "n", v: 32946, z: "m/d/yy" };
  people.E3 = { t: "n", v: 46446, z: "dd.mm.yyyy" };
  people.F3 = { t: "n", v: 46446.5, z: "d.m.yy h:mm" };
  people.G3 = { t: "n", v: 46446, z: "dd/mm/yyyy" };
  people.H3 = { t: "n", v: 1.5, z: "0.000" };
  people["!ref"] = "A1:H3";
  XLSX.utils.book_append_sheet(book, people, "People");
  XLSX.utils.book_append_sheet(book, XLSX.utils.aoa_to_sheet([["x"], [1], [2]]), "More");
  return XLSX.write(book, { type: "buffer", bookType, compression: true });
}

test.each(["xlsx", "xls"] as const)("reads the chosen sheet of an %s workbook", async (type) => {
  const sheets = [
    { name: "People", rowCount: 2 },
    { name: "More", rowCount: 2 },
  ];
  const source = file(workbook(type));
  expect(await previewTable(source, 7)).toEqual({
    headers: ["Name", "Phone", "", "", "", "", "", ""],
    rows: [
      [
        "Ada",
        "447911123456",
        "7.00",
        "1990-03-14",
        "2027-02-28",
        "2027-02-28 12:00",
        "2027-02-28",
        "1.5",
      ],
    ],
    total: 1,
    emptyColumns: [],
    sheets,
    sheetIndex: 0,
  });
  expect(await previewTable(source, 1)).toMatchObject({ rows: [["1"], ["2"]], sheetIndex: 1 });
});

test.each(["xlsx", "xls"] as const)(
  "repeats merged cells of an %s workbook downwards, except for headers",
  async (bookType) => {
    const people = XLSX.utils.aoa_to_sheet([
      ["Company", "Name", "Phone"],
      ["", "", "Mobile"],
      ["Acme", "Ada", "1"],
      ["", "Ben", "2"],
      ["", "", ""],
      ["", "Cy", "3"],
    ]);
    people["!merges"] = ["A1:A2", "A3:A5", "B3:C3"].map(XLSX.utils.decode_range);
    const book = XLSX.utils.book_new();
    XLSX.utils.book_append_sheet(book, people, "People");
    const source = file(XLSX.write(book, { type: "buffer", bookType }));
    expect((await previewTable(source, 0)).rows).toEqual([
      ["", "", "Mobile"],
      ["Acme", "Ada", "1"],
      ["Acme", "Ben", "2"],
      ["", "Cy", "3"],
    ]);
  },
);

test("refuses a workbook whose unpacked size is too large for memory, even if it declares a small size", async () => {
  const packed = deflateRawSync(Buffer.alloc(10 * 1024 * 1024));
  const parts = 50;
  const book = Buffer.from(workbook("xlsx"));
  const local = Buffer.from(book.subarray(0, 30));
  local.writeUInt32LE(0, 26);
  const end = Buffer.from(book.subarray(book.lastIndexOf("PK\x05\x06")));
  end.writeUInt16LE(parts, 10);
  end.writeUInt32LE(local.length + packed.length, 16);
  const bomb = Buffer.concat([local, packed, Buffer.alloc(46 * parts), end]);
  await expect(previewTable(file(bomb), 0)).rejects.toThrow(/too large/);
});

async function contacts(
  text: string,
  mapping: Record<string, string>,
  batchSize = 2,
  isDayFirst = false,
) {
  const ways = { country: "CA", isDayFirst } as const;
  const { batches, ...rest } = await contactBatches(file(text), 0, mapping, batchSize, ways);
  return {
    ...rest,
    batches,
    rows: batches.flatMap(
      ({ rows }) => JSON.parse(Buffer.from(rows).toString()) as ImportContactRow[],
    ),
  };
}

test("the mapping of columns can use positions and headers, and positions come first", async () => {
  const { rows, customFields } = await contacts(
    "constructor,Full,Mail,Tags,City,Own,__proto__,Full\nx,ADA MCKAY VAN DER BERG,<MAILTO:Ada@Example.com>,vip; Lead,Lyon,7,8,",
    { "1": "Name", Mail: "Email", "3": "Tag", City: "City", "5": "cf:size", "6": "cf:__proto__" },
  );
  expect(rows).toEqual([
    expect.objectContaining({
      first_name: "Ada",
      last_name: "McKay van der Berg",
      email: "<MAILTO:Ada@Example.com>",
      tags: ["vip", "Lead"],
      address: { street: null, city: "Lyon", province: null, postal_code: null, country: null },
    }),
  ]);
  expect(customFields).toEqual(["size", "__proto__"]);
});

test("a date that has only one meaning decides how the dates of all batches are read", async () => {
  const mapping = { "0": "Name", "1": "cf:seen", "2": "cf:paid", "3": "cf:born" };
  const text =
    "Name,Seen,Paid,Born\nAda,3/4/2020,3/4/2020,3/4/1980\nBen,28/4/2020,4/28/2020,5/4/1980";
  expect((await contacts(text, mapping, 1)).dayFirst).toEqual(["seen"]);
  // If no date decides it, the format of the computer counts.
  expect((await contacts(text, mapping, 1, true)).dayFirst).toEqual(["seen", "born"]);
});

test("rows without enough data are counted, and rows about one person stay in one batch", async () => {
  const { batches, rows, skipped } = await contacts(
    [
      "Name,Email,Phone,Company",
      ",one@example.com,,Acme",
      "Ben,,(415) 555-0100,",
      ",not an address,,Acme",
      ",,,Acme",
      "Ann,ONE@example.com ,,ACME",
      "ben,,+1 415 555 0100,",
      ",,415.555.0100,",
      "Cy,cy@example.com,,acme",
    ].join("\n"),
    { "0": "Name", "1": "Email", "2": "Phone", "3": "Company" },
  );
  expect(skipped).toBe(2);
  expect(rows.map((row) => row.first_name)).toEqual(["one", "Ann", "Ben", "ben", "", "Cy"]);
  expect(batches.map(({ size, seenCompanies }) => ({ size, seenCompanies }))).toEqual([
    { size: 2, seenCompanies: [] },
    { size: 3, seenCompanies: [] },
    { size: 1, seenCompanies: ["acme"] },
  ]);
});

test("batches with long texts have fewer rows, and no row is lost", async () => {
  const note = "x".repeat(150_000);
  const lines = Array.from({ length: 150 }, (_, i) => `P${i},${i < 50 ? "" : note}`);
  const { batches, rows } = await contacts(
    ["Name,Notes", ...lines].join("\n"),
    { "0": "Name", "1": "Notes" },
    2_000,
  );
  expect(batches).toHaveLength(2);
  expect(rows).toHaveLength(150);
});

test("refuses too long texts and too many rows before anything is sent", async () => {
  await expect(
    contacts(`Name,City\nAda,Lyon\nBen,${"x".repeat(3_000)}`, { "0": "Name", "1": "City" }),
  ).rejects.toThrow('Row 3, column "City": the text is longer than 200 characters.');
  await expect(contacts(`Name\n${"Ada\n".repeat(50_001)}`, { "0": "Name" }, 2000)).rejects.toThrow(
    /at most 50,000 rows/,
  );
});

test("a thread returns its result or its error", async () => {
  const source = file("Name\nAda");
  expect(await runInThread("previewTable", source, 0)).toMatchObject({ rows: [["Ada"]] });
  await expect(runInThread("previewTable", file('a\n"b'), 0)).rejects.toThrow(/^Row 2/);
});
