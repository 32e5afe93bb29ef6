import { expect, test } from "vitest";
import { contextMenu, isExternalLink } from "./window-policy.ts";

test.each([
  ["https://example.com", true],
  ["HTTP://example.com", true],
  ["tel:+15550100", true],
  ["mailto:a@b.test", true],
  ["sms:+15550100", true],
  ["file:///etc/passwd", false],
  ["javascript:alert(1)", false],
  ["halvery-v2://x", false],
  ["-https://example.com", false],
])("the system may open %s: %s", (url, isAllowed) => {
  expect(isExternalLink(url)).toBe(isAllowed);
});

test.each([
  ["nothing", {}, []],
  ["a mail link", { linkUrl: "mailto:a@b.test" }, ["Copy email address"]],
  [
    "a selected phone link",
    { linkUrl: "tel:+1555", selection: "call" },
    ["Copy phone number", null, "Copy", "Select All"],
  ],
  ["a web link", { linkUrl: "https://b.test/" }, ["Open link in browser", "Copy link"]],
  [
    "a field with blanks selected",
    { editable: true, selection: "  " },
    ["Undo", "Redo", null, "(Cut)", "(Copy)", "Paste", "Select All"],
  ],
])("a right-click on %s", (_, under, labels) => {
  const target = { x: 0, y: 0, linkUrl: null, editable: false, selection: "", ...under };
  const shown = (development: boolean) =>
    contextMenu(target, development).map(
      (entry) => entry && (entry.disabled ? `(${entry.label})` : entry.label),
    );
  expect(shown(false)).toEqual(labels);
  expect(shown(true)).toEqual([...labels, ...(labels.length ? [null] : []), "Inspect element"]);
});
