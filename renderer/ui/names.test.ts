import { createElement } from "react";
import { renderToStaticMarkup } from "react-dom/server";
import { expect, test } from "vitest";
import { Avatar } from "./avatar.tsx";
import { AVATAR_COLOURS, avatarColorFor, nameInitials } from "./names.ts";

test.each([
  [["Isabelle", "Tessier"], "IT"],
  [["Anna Maria", "van den Berg"], "AB"],
  [["Anna Maria van den Berg"], "AB"],
  [["Tessier Bakery"], "TB"],
  [["liam", ""], "L"],
  [["“Élodie”", null], "É"],
  [[""], ""],
] as const)("%j has the initials %s", (names, initials) => {
  expect(nameInitials(names[0], names[1])).toBe(initials);
});

test("a name keeps its colour for good, and names spread over all of them", () => {
  expect(avatarColorFor("Isabelle Tessier")).toBe("#85479B");
  const seeds = Array.from({ length: 200 }, (_, index) => `Person ${index}`);
  expect(new Set(seeds.map(avatarColorFor)).size).toBe(AVATAR_COLOURS.length);
});

test("an avatar shows the last name's letter if there is no first name", () => {
  const avatar = createElement(Avatar, { firstName: "", lastName: "Moreau" });
  expect(renderToStaticMarkup(avatar)).toContain(">M<");
});
