import { expect, test } from "vitest";
import { readFixedValue } from "./mapping/values.ts";
import { inboundRecipes } from "./recipes/inbound.ts";
import { recipeById, recipeToMapping } from "./recipes/recipe.ts";

test.each([
  ["value", "42", 42],
  ["value", '"42"', "42"],
  ["source", " web ", "web"],
  ["tags", "lead, fb-ads,", ["lead", "fb-ads"]],
  ["tags", "lead", "lead"],
])("for %s, %j means %j", (target, typed, value) => {
  expect(readFixedValue(target, typed)).toEqual(value);
});

test("a recipe has a mapping, an empty mapping, or none", () => {
  const mapping = (id: string) => {
    const recipe = recipeById(inboundRecipes, id);
    return recipe && recipeToMapping(recipe);
  };
  expect([mapping("halvery"), mapping("custom")]).toEqual([null, { actions: [] }]);
  expect(mapping("calendly")?.actions).toMatchObject([
    { event: "contact.find_or_create", static: { tags: ["Booked a call"] } },
    { event: "task.create", static: { kind: "meeting" } },
  ]);
});
