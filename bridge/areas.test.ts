import { readdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";

const root = join(import.meta.dirname, "..");
const namesIn = (folder: string) =>
  new Set(
    readdirSync(join(root, folder))
      .map((name) => name.split(".")[0] ?? "")
      .filter(Boolean),
  );

/** What serves every area, and so is none. */
const SHARED: Record<string, string[]> = {
  "domain/api": [],
  "main/ipc": ["endpoint", "given", "index", "result", "testing"],
  renderer: [
    ...["analytics", "api", "app", "gallery", "index", "lib", "public"],
    ...["stores", "testing", "theme", "tsconfig", "ui"],
  ],
  service: [
    ...["accounts", "area", "areas", "index", "listen", "lock", "service", "testing"],
    ...["http", "jobs", "mail", "providers", "store"],
  ],
};

test("an area has the name of its contract in every layer", () => {
  const areas = namesIn("bridge/contract");
  for (const [folder, shared] of Object.entries(SHARED)) {
    const others = [...namesIn(folder)].filter((name) => !areas.has(name));
    expect(
      others.filter((name) => !shared.includes(name)),
      folder,
    ).toEqual([]);
  }
});
