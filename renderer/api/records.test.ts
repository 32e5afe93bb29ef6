import { beforeEach, expect, test, vi } from "vitest";
import { apiClient } from "./client.ts";
import { listCache } from "./list-cache.ts";
import { makeUndoRestore } from "./recently-deleted.ts";

const sent: unknown[][] = [];
const note =
  (name: string, reply?: unknown) =>
  async (...args: unknown[]) => {
    sent.push([name, ...args]);
    return reply;
  };
const isFresh = (kind: "contacts" | "deals") => listCache.getCached(kind, "all") === null;

beforeEach(() => {
  sent.length = 0;
  listCache.setCached("contacts", "all", []);
  listCache.setCached("deals", "all", []);
  vi.stubGlobal("window", {
    api: {
      contactAddresses: { update: note("update") },
      tags: {
        addToContact: note("add"),
        removeFromContact: note("remove"),
        addToDeal: note("addToDeal"),
        removeFromDeal: async (_: string, tag: string) => {
          sent.push(["removeFromDeal", tag]);
          throw new Error("No such tag.");
        },
      },
      deals: { update: note("update"), delete: () => Promise.reject(new Error("No such deal.")) },
      recentlyDeleted: { restore: note("restore"), restoreDelete: note("restoreDelete") },
    },
  });
});

test("only tags that the user changed are sent, and lists are reloaded", async () => {
  const tags = (ids: string) => [...ids].map((id) => ({ id }));
  await apiClient.contacts.changeTags("c1", tags("ab"), tags("cbcd"));
  expect(sent).toEqual([
    ["add", "c1", "c"],
    ["add", "c1", "d"],
    ["remove", "c1", "a"],
  ]);
  expect(isFresh("contacts")).toBe(true);
  expect(isFresh("deals")).toBe(false);
});

test("if a tag can't be changed, the others still are, and the error is reported", async () => {
  const changed = apiClient.deals.changeTags("d1", [{ id: "a" }, { id: "b" }], []);
  await expect(changed).rejects.toThrow("No such tag.");
  expect(sent).toEqual([
    ["removeFromDeal", "a"],
    ["removeFromDeal", "b"],
  ]);
});

test("a failed change keeps the cached lists", async () => {
  await expect(apiClient.deals.delete("d1")).rejects.toThrow("No such deal.");
  expect(isFresh("deals")).toBe(false);
  await apiClient.deals.update("d1", {}, {});
  expect(isFresh("deals")).toBe(true);
});

test("an address from a list can be sent back", async () => {
  const address = { id: "x", city: "Oakville", is_primary: 1, created_at: "2026-01-05" } as const;
  await apiClient.contacts.addresses.update("x", { ...address, before: { city: "" } });
  expect(sent).toEqual([
    ["update", "x", { city: "Oakville", is_primary: true, before: { city: "" } }],
  ]);
});

test.each([
  [
    { deleted: 2, stamps: ["s1", "s2"] },
    [
      ["restoreDelete", "contacts", "s1"],
      ["restoreDelete", "contacts", "s2"],
    ],
  ],
  [{ deleted: 2, stamps: ["s1"], deleted_at: "s1" }, [["restoreDelete", "contacts", "s1"]]],
  [{ deleted: 2, deleted_at: "" }, [["restore", "contacts", ["c1", "c2"]]]],
])("undoing %j", async (deletion, calls) => {
  await makeUndoRestore("contacts", deletion, ["c1", "c2"])();
  expect(sent).toEqual(calls);
});
