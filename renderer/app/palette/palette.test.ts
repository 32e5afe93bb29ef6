import { beforeEach, expect, test, vi } from "vitest";
import { paletteEntries } from "./entries.ts";
import { NOTHING_FOUND, searchRecords } from "./search.ts";

vi.mock("../routes.tsx", () => ({ pageExists: () => true }));

const amara = { id: "1", first_name: "Amara", last_name: "Osei", company_name: "Fernhill Café" };
const belanger = { id: "2", first_name: "Hugo", last_name: "Bélanger" };
const railings = { id: "d", title: "Railings, units 4 to 9", value_cents: 1_870_000 };

const api = {
  contacts: { list: vi.fn(), search: vi.fn() },
  companies: { search: vi.fn() },
  tasks: { search: vi.fn() },
};
const allDeals = vi.fn();
const search = (query: string) => searchRecords(query, allDeals);

beforeEach(() => {
  api.contacts.list.mockResolvedValue([amara, belanger]);
  api.contacts.search.mockResolvedValue([belanger]);
  api.companies.search.mockResolvedValue([]);
  api.tasks.search.mockResolvedValue([]);
  allDeals.mockResolvedValue([railings]);
  vi.stubGlobal("window", { api });
});

const labels = (query: string, found = NOTHING_FOUND) =>
  paletteEntries(query, found).map(({ label }) => label);

test("commands stand above the records that match, whatever the case and accents", async () => {
  const found = { ...(await search("BEL")), contacts: [amara, belanger] };
  expect(labels("BEL", found)).toEqual(["Hugo Bélanger"]);
  expect(labels("THEME")).toEqual(["Toggle theme"]);
  expect(labels("a", { ...NOTHING_FOUND, contacts: [amara] }).at(-1)).toBe("Amara Osei");
});

test("blanks alone give the first records, of which only those with such blanks show", async () => {
  const found = await search("  ");
  expect(found).toMatchObject({ contacts: [amara, belanger], deals: [railings] });
  expect(api.companies.search).not.toHaveBeenCalled();
  expect(labels("  ", found)).toEqual([]);
});

test("a failed side search leaves the rest, and says so", async () => {
  api.companies.search.mockRejectedValue(new Error("No connection."));
  expect(await search("units")).toMatchObject({ deals: [railings], incomplete: true });
});

test("without contacts or deals nothing counts as searched", async () => {
  allDeals.mockRejectedValue(new Error("No connection."));
  expect(await search("units")).toEqual({ ...NOTHING_FOUND, incomplete: true });
});
