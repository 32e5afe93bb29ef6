import { expect, test } from "vitest";
import { dataDesktop } from "../../../main/io/testing.ts";
import { hasCompaniesAndAddress } from "./company-addresses.tsx";
import { guessMapping } from "./guess-mapping.ts";
import { toImportMapping } from "./mapping.ts";

const HEADERS = "Name,Email,Company,Street,City,Zip";

test("companies without an address get that of their people, if the user says so and all rows agree", async () => {
  const { api, client } = await dataDesktop();
  const stored = () =>
    client.account
      .all<{ text: string }>(
        `SELECT o.name || ': ' || concat_ws(', ', a.street, a.city, a.postal_code) AS text
         FROM company_addresses a JOIN companies o ON o.id = a.company_id
         WHERE a.deleted_at IS NULL ORDER BY o.name`,
      )
      .map(({ text }) => text);
  const { id } = await api.companies.create({ name: "Bolt" });
  await client.call("POST", `/companies/${id}/addresses`, { street: "1 Own Rd" });
  // The service gets some of the rows only with the second request.
  const others = Array.from({ length: 2_000 }, (_, at) => `P${at},p${at}@x.test,,,,`);
  const lines = [
    HEADERS,
    'Ann,ann@x.test,Acme,"12 Main Street, Unit 3",Leeds,LS1 1AA',
    "Ben,ben@x.test,ACME,12 Main St,Leeds,LS11AA",
    "Cas,cas@x.test,Acme,,Leeds,",
    "Dan,dan@x.test,Bolt,2 Elm Rd,York,",
    "Eva,eva@x.test,Cove,3 Elm Rd,York,",
    "Fay,fay@x.test,Dune,,York,",
    ...others,
    "Gil,gil@x.test,Cove,4 Elm Rd,Hull,",
  ];
  const file = Buffer.from(lines.join("\n"));
  const mapping = toImportMapping(guessMapping(HEADERS.split(","), []));
  const run = (isTicked: boolean) =>
    api.import.fileBuffer(file, "list.csv", mapping, null, 0, [], null, isTicked);
  const own = "Bolt: 1 Own Rd";
  const both = ["Acme: 12 Main Street, Unit 3, Leeds, LS1 1AA", own];
  const batches: string[] = [];
  for (const [isTicked, expected] of [
    [false, [own]],
    [true, both],
    [true, both],
  ] as const) {
    const { batchId = "" } = await run(isTicked);
    batches.push(batchId);
    expect(stored()).toEqual(expected);
  }
  // The address stays until both imports that contain it are undone.
  for (const [at, expected] of [
    [1, both],
    [2, [own]],
    [0, [own]],
  ] as const) {
    await api.import.undo(batches[at] ?? "");
    expect(stored()).toEqual(expected);
  }
  const { batchId = "" } = await run(true);
  expect(stored()).toEqual(both);
  await api.import.undo(batchId);
  const companies = client.account.all("SELECT name FROM companies WHERE deleted_at IS NULL");
  expect(companies).toEqual([{ name: "Bolt" }]);
});

test.each([
  [HEADERS, [], true],
  ["Name,Email,Company,Address 1,Address 2,City", [], true],
  ["Raison sociale,Contact,Email,Adresse,Ville", [], true],
  ["Kunde,Ansprechpartner,E-Mail,Straße,Ort", [], true],
  ["Kunde,E-Mail,Straße,Ort", [], false],
  ["Name,Email,Street,City", [], false],
  ["Name,Email,Company,City", [], false],
  ["Name,Email,Company,Business Street,Business City,Home Street,Home City", [], false],
  ["Name,Email,Company,Business Street,Business City,Home Street,Home City", [5, 6], true],
])(
  "with the columns %s, of which %j are empty, the question is asked: %s",
  (line, emptyColumns, isAsked) => {
    const headers = line.split(",");
    const preview = { headers, rows: [], total: 1, emptyColumns };
    expect(hasCompaniesAndAddress(preview, guessMapping(headers, []))).toBe(isAsked);
  },
);
