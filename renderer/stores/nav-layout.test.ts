import { House } from "lucide-react";
import { beforeEach, expect, test, vi } from "vitest";
import { useNavLayoutStore } from "./nav-layout.ts";
import { normalizeNavLayout, usualNavLayout } from "./nav-order.ts";
import { type SidebarEntry, setPages } from "./pages.ts";

const page = (key: string, place: SidebarEntry["place"]) => ({
  routes: [`/${key}`] as [string],
  load: async () => () => null,
  sidebar: { key, icon: House, tile: "grey", place } as const,
});
setPages([
  page("home", "main"),
  page("deals", "more"),
  page("texts", "main"),
  page("time", "more"),
  page("help", "fixed"),
]);

const layoutGet = vi.fn();
const layoutSave = vi.fn();
const layoutReset = vi.fn();
const store = () => useNavLayoutStore.getState();

const own = normalizeNavLayout({ main: ["home", "deals"], more: [] });
const other = normalizeNavLayout({ main: ["deals", "home"], more: [] });

beforeEach(() => {
  useNavLayoutStore.setState(useNavLayoutStore.getInitialState(), true);
  for (const call of [layoutGet, layoutSave, layoutReset]) call.mockReset().mockResolvedValue({});
  vi.stubGlobal("window", { api: { nav: { layoutGet, layoutSave, layoutReset } } });
});

test.each([
  [
    "unknown and repeated keys go, missing ones are added",
    { main: ["time", "news", "time"], more: ["home"] },
    { main: ["time"], more: ["home", "texts", "deals"] },
  ],
  [
    "a key stands where it occurs first",
    { main: ["home", 7, "deals"], more: ["deals", "time", "texts"] },
    { main: ["home", "deals"], more: ["time", "texts"] },
  ],
])("%s", (_, stored, layout) => expect(normalizeNavLayout(stored)).toEqual(layout));

test.each([null, "home", {}, { main: ["news"], more: ["home"] }])("%j is no layout", (stored) =>
  expect(normalizeNavLayout(stored)).toBeNull(),
);

test("who has arranged nothing sees the usual order", () => {
  expect(usualNavLayout()).toEqual({ main: ["home", "texts"], more: ["deals", "time"] });
});

test("a refused save brings back what the account has", async () => {
  layoutGet.mockResolvedValue({ layout: own });
  await store().load();
  layoutSave.mockRejectedValue(new Error("No room."));
  const saved = store().save(other);
  expect(store().layout).toEqual(other);
  await saved;
  expect(store()).toMatchObject({ layout: own, custom: true });
});

test("the latest of several quick changes is what the account keeps", async () => {
  layoutGet.mockResolvedValue({ layout: null });
  await store().load();
  const answers: (() => void)[] = [];
  layoutSave.mockImplementation((layout) => {
    layoutGet.mockResolvedValue({ layout });
    return new Promise<void>((answer) => answers.push(answer));
  });
  const both = [store().save(own), store().save(other)];
  await expect.poll(() => answers).toHaveLength(1);
  answers.shift()?.();
  await expect.poll(() => answers).toHaveLength(1);
  answers.shift()?.();
  await Promise.all(both);
  expect(layoutSave.mock.calls).toEqual([[own], [other]]);
  expect(store().layout).toEqual(other);
});

test("a stored order that could not be read is never overwritten by a change to the default", async () => {
  layoutGet.mockResolvedValueOnce({ layout: null, unreadable: true });
  await store().load();
  expect(store()).toMatchObject({ layout: null, loaded: true, custom: false });
  layoutGet.mockResolvedValue({ layout: own });
  await store().save(other);
  expect(layoutSave).not.toHaveBeenCalled();
  expect(store().layout).toEqual(own);
  await store().save(other);
  expect(layoutSave).toHaveBeenCalledWith(other);
});

test("an order that another computer has changed keeps that change, too", async () => {
  layoutGet.mockResolvedValue({ layout: null });
  await store().load();
  const theirs = { main: ["texts"], more: ["home", "deals", "time"] };
  layoutGet.mockResolvedValue({ layout: theirs });
  await store().save({ main: ["home", "texts", "time"], more: ["deals"] });
  expect(layoutSave).toHaveBeenCalledWith({ main: ["texts", "time"], more: ["home", "deals"] });
  expect(store().layout?.main).toEqual(["texts", "time"]);
});
