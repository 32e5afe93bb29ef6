import { expect, test, vi } from "vitest";
import type { Bridge } from "../../../bridge/contract/index.ts";
import { installPreviewApi } from "./index.ts";

test("the preview doesn't replace a real bridge", () => {
  const api = {};
  vi.stubGlobal("window", { api });
  installPreviewApi();
  expect(window.api).toBe(api);
});

test("an ordinary browser gets example data, and missing groups fail", async () => {
  vi.stubGlobal("window", {});
  installPreviewApi();
  const api = window.api as Bridge;
  expect((await api.auth.getActiveSession())?.user.id).toBe("u1");
  expect(await api.deals.list()).toHaveLength(14);
  expect(await api.savedViews.list("contacts")).toHaveLength(2);
  expect(await api.savedViews.list("deals")).toEqual([]);
  expect(await api.tags.create({ name: "New" })).toBeUndefined();
  expect(() => api.nav.layoutGet()).toThrow();
});

test("changes are accepted, but not saved", async () => {
  vi.stubGlobal("window", {});
  installPreviewApi();
  const api = window.api as Bridge;
  expect(await api.recordFiles.rename("f1", "Kitchen", { name: "" })).toMatchObject({
    file: { id: "f1", name: "Kitchen.jpg" },
  });
  const { files } = await api.recordFiles.list("contact", "c1");
  expect(files.map(({ name }) => name)).not.toContain("Kitchen.jpg");
});
