import { beforeEach, expect, test, vi } from "vitest";
import { paletteEntries } from "./entries.ts";
import { EMPTY_RESULT, searchRecords } from "./search.ts";

const amara = { id: "1", first_name: "Amara", last_name: "Osei", company_name: "Fernhill Café" };
const belanger = { id: "2", first_name: "Hugo", last_name: "Bélanger" };
const noor = { id: "3", first_name: "Noor", last_name: null, phone: "+44 7700 900307" };
const railings = { id: "d", title: "Railings, units 4 to 9", value_cents: 1_870_000 };

const api = {
  contacts: { list: vi.fn(), pick: vi.fn() },
  companies: { search: vi.fn() },
  deals: { list: vi.fn() },
  tasks: { search: vi.fn() },
  invoices: { list: async () => ({ invoices: [] }) },
  quotes: { list: vi.fn() },
  documents: { requests: { list: async () => ({ requests: [] }) } },
  campaigns: { list: async () => ({ campaigns: [] }) },
};

beforeEach(() => {
  api.contacts.list.mockResolvedValue([amara, belanger]);
  api.contacts.pick.mockResolvedValue([noor, belanger]);
  api.companies.search.mockResolvedValue([{ id: "c", name: "Bell & Sons", city: "Hull" }]);
  api.deals.list.mockResolvedValue([railings]);
  api.tasks.search.mockResolvedValue([]);
  api.quotes.list.mockResolvedValue({ quotes: [] });
  vi.stubGlobal("window", { api });
});

const search = async (query: string) =>
  paletteEntries(query, await searchRecords(query)).map(({ label, action }) => [label, action]);

test("the search ignores case and accents, and opens the page of a record", async () => {
  expect(await search("BEL")).toEqual([
    ["Hugo Bélanger", { open: "/contacts/2" }],
    ["Bell & Sons", { open: "/companies/c" }],
  ]);
});

test("the search finds people by phone number in any format, and deals by title", async () => {
  expect(await search("07700 900 307")).toContainEqual(["Noor", { open: "/contacts/3" }]);
  expect(await search("units")).toContainEqual([railings.title, { open: "/deals/d" }]);
});

test("a record comes first if its name is what was typed", async () => {
  api.tasks.search.mockResolvedValue([{ id: "t", title: "Ada Lee accepted quote QT-0002" }]);
  const quote = { id: "q", number: "QT-0002", customer_name: "Ada Lee", total: { display: "9" } };
  api.quotes.list.mockResolvedValue({ quotes: [quote] });
  const [first] = await search("qt-0002 ");
  expect(first).toEqual(["QT-0002", { open: "/quotes/q" }]);
});

test("commands come before records, and settings appear from three letters on", async () => {
  const labels = (await search("")).map(([label]) => label);
  expect(labels[0]).toBe("Dashboard");
  expect(labels.slice(-3)).toEqual(["Amara Osei", "Hugo Bélanger", railings.title]);
  const labelsFor = (query: string) =>
    paletteEntries(query, EMPTY_RESULT).map(({ label }) => label);
  expect(labelsFor("THEME")).toEqual(["Toggle theme", "Appearance"]);
  expect(labelsFor("th")).toEqual(["Toggle theme"]);
});

test("if companies can't be searched, the other records are shown, and the result is incomplete", async () => {
  expect((await searchRecords("units")).incomplete).toBe(false);
  api.companies.search.mockRejectedValue(new Error("No connection."));
  const { records, incomplete } = await searchRecords("units");
  expect([records.map(({ hit }) => hit.id), incomplete]).toEqual([["d"], true]);
});

test("if contacts or deals can't be searched, the whole search fails", async () => {
  api.deals.list.mockRejectedValue(new Error("No connection."));
  expect(await searchRecords("bel")).toEqual({ records: [], incomplete: true });
});
