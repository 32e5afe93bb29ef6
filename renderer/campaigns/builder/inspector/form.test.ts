import { expect, test } from "vitest";
import { completeLink } from "./form.ts";

test.each([
  ["url", " shop.example/review?a=1 ", "https://shop.example/review?a=1"],
  ["website", "blumen-käthe.example", "https://blumen-käthe.example"],
  ["url", "ada@shop.example", "mailto:ada@shop.example"],
  ["url", "{{cf.site}}", "{{cf.site}}"],
  ["url", "https://", "https://"],
  ["src", "/images/a/b", "/images/a/b"],
  ["text", "shop.example", "shop.example"],
])("%s, typed as %j, becomes %s", (name, typed, whole) => {
  expect(completeLink(name, typed)).toBe(whole);
});
