import { expect, test } from "vitest";
import { withTypedTags } from "./extra-tags.ts";
import {
  guessMapping,
  guessSkipped,
  mappingState,
  missingColumn,
  toImportMapping,
} from "./mapping.ts";

test.each([
  [["Name", "Phone 2"], "Map at least one column to Email or Phone"],
  [["Last name", "Email"], "Map at least one column to Name or First name"],
  [["cf:score", "Skip column"], "Map at least one column to Name or First name"],
  [["First name", "Phone", "Skip column"], undefined],
])("columns that go into %j lack %j", (mapping, missing) => {
  expect(missingColumn(mappingState(mapping))).toBe(missing);
});

test.each([
  ["Customer, Tel., Mobile, E-mail", "Name, Phone, Phone 2, Email"],
  ["Mobile, Work phone, Phone", "Phone, Phone 2, Phone"],
])("the columns %j are taken for %j", (headers, targets) => {
  expect(guessMapping(headers.split(", "), [])).toEqual(targets.split(", "));
});

test("custom fields that come late take only columns that nothing took", () => {
  const custom = [
    { value: "cf:score", name: "Score" },
    { value: "cf:source", name: "Source" },
  ];
  const mapping = guessSkipped(
    ["Name", "Skip column", "Source", "Company"],
    ["Name", "score", "Source", "Score"],
    custom,
  );
  expect(mapping).toEqual(["Name", "cf:score", "Source", "Company"]);
  expect(toImportMapping(["Name", "Skip column", "cf:score"])).toEqual({
    0: "Name",
    2: "cf:score",
  });
});

const nine = [..."123456789"];

test.each([
  [[], "vip, Lead;vip", ["vip", "Lead"]],
  [["vip", "Lead"], "LEAD", ["vip", "Lead"]],
  [nine, "a, b, c", [...nine, "a"]],
  [["vip"], " ,; ", null],
  [[], "x".repeat(60), ["x".repeat(50)]],
])("with the tags %j, typing %j gives %j", (tags, typed, next) => {
  expect(withTypedTags(tags, typed)).toEqual(next);
});
