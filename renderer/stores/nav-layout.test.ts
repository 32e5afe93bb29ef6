import { House } from "lucide-react";
import { beforeEach, expect, test, vi } from "vitest";
import { useNavLayoutStore } from "./nav-layout.ts";
import { defaultNavLayout, normalizeNavLayout } from "./nav-order.ts";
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
    "unknown and repeated keys are removed, missing ones are added",
    { main: ["time", "news", "time"], more: ["home"] },
    { main: ["time"], more: ["home", "texts", "deals"] },
  ],
  [
    "a repeated key keeps its first position",
    { main: ["home", 7, "deals"], more: ["deals", "time", "texts"] },
    { main: ["home", "deals"], more: ["time", "texts"] },
  ],
])("%s", (_, stored, layout) => expect(normalizeNavLayout(stored)).toEqual(layout));

test.each([null, "home", {}, { main: ["news"], more: ["home"] }])("%j is no layout", (stored) =>
  expect(normalizeNavLayout(stored)).toBeNull(),
);

test("without a layout of their own, users see the default one", () => {
  expect(defaultNavLayout()).toEqual({ main: ["home", "texts"], more: ["deals", "time"] });
});

test("after a refused save, the account's layout is shown again", async () => {
  layoutGet.mockResolvedValue({ layout: own });
  await store().load();
  layoutSave.mockRejectedValue(new Error("No room."));
  const saved = store().save(other);
  expect(store().layout).toEqual(other);
  await saved;
  expect(store()).toMatchObject({ layout: own, custom: true });
});

test("the account keeps the last of several quick changes", async () => {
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

test("a stored layout that couldn't be loaded isn't overwritten", async () => {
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

test("changes from another computer are kept", async () => {
  layoutGet.mockResolvedValue({ layout: null });
  await store().load();
  const theirs = { main: ["texts"], more: ["home", "deals", "time"] };
  layoutGet.mockResolvedValue({ layout: theirs });
  await store().save({ main: ["home", "texts", "time"], more: ["deals"] });
  expect(layoutSave).toHaveBeenCalledWith({ main: ["texts", "time"], more: ["home", "deals"] });
  expect(store().layout?.main).toEqual(["texts", "time"]);
});
