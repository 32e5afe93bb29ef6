import { expect, test } from "vitest";
import { fakeService } from "../account/testing.ts";
import { checkVersion, compareVersions, safeDownloadUrl } from "./version-check.ts";

test.each([
  ["1.10.0", "1.9.9", 1],
  ["2.0", "2.0.0", 0],
  ["1.2.beta", "1.2.0", 0],
  ["0.9", "0.9.1", -1],
])("%s against %s gives %i", (a, b, result) => {
  expect(compareVersions(a, b)).toBe(result);
});

test.each([
  ["https://get.product.test/setup", "https://get.product.test/setup"],
  ["https://product.test:443/a b", "https://product.test/a%20b"],
  ["https://notproduct.test/setup", "https://product.test/"],
  ["http://product.test/setup", "https://product.test/"],
  ["https://product.test:8443/setup", "https://product.test/"],
  ["https://user@product.test/setup", "https://product.test/"],
  ["no address", "https://product.test/"],
])("the download %s becomes %s", (url, safe) => {
  expect(safeDownloadUrl(url, "https://product.test")).toBe(safe);
});

test("a newer version is returned, and an unreadable reply counts as no update", async () => {
  let file: unknown = { latest: "2.0.0", downloadUrl: "https://elsewhere.test/", releaseNotes: 5 };
  await fakeService(() => [200, file]);
  const site = process.env.HV_WORKER_API_URL;
  expect(await checkVersion(site, "1.0.0")).toEqual({
    hasUpdate: true,
    currentVersion: "1.0.0",
    latestVersion: "2.0.0",
    downloadUrl: site,
    releaseNotes: "",
  });
  const fallback = { hasUpdate: false, latestVersion: "1.0.0", downloadUrl: "" };
  for (file of [null, { latest: "2.0.0" }, "<p>"]) {
    expect(await checkVersion(site, "1.0.0")).toMatchObject(fallback);
  }
  expect(await checkVersion(undefined, "1.0.0")).toMatchObject(fallback);
});
