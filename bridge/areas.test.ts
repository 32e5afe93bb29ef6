import { readdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";

const root = join(import.meta.dirname, "..");
const entriesOf = (folder: string) => readdirSync(join(root, folder), { withFileTypes: true });
const foldersIn = (folder: string) =>
  entriesOf(folder).flatMap((entry) => (entry.isDirectory() ? [entry.name] : []));
const namesIn = (folder: string) => [
  ...new Set(entriesOf(folder).map(({ name }) => name.split(".")[0] ?? "")),
];

const areas = namesIn("bridge/contract");

/** `shared` lists the names that are no area, because they serve all areas. */
const LAYERS: [layer: string, names: string[], shared: string][] = [
  ["domain/api", namesIn("domain/api"), ""],
  ["main/ipc", namesIn("main/ipc"), "defined-fields endpoint forward result testing"],
  ["service", foldersIn("service"), "core sending"],
  [
    "service/core",
    foldersIn("service/core"),
    "guests http jobs mail paper providers store workers",
  ],
  [
    "renderer",
    foldersIn("renderer"),
    // Bookings belong to the calendar, but have a page of their own.
    "analytics api app bookings gallery help lib public stores testing theme ui",
  ],
];

test.each(LAYERS)("%s names its areas as the contract does", (_, names, shared) => {
  const allowed = [...areas, ...shared.split(" ")];
  expect(names.filter((name) => !allowed.includes(name))).toEqual([]);
});
