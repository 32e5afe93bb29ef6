import { expect, test } from "vitest";
import { cleanEmailBodyUrls } from "./email-text.ts";

const long = `https://a.test/${"x".repeat(105)}`;
const short = `https://a.test/${"x".repeat(25)}`;

test.each([
  [long, "[link]"],
  [short, short],
  [`See ${long}.`, "See [link]."],
  [`[Shop](${long}) [Shop](${short})`, `Shop [Shop](${short})`],
  [`[${long}] [${short}]`, `[link] [${short}]`],
  ["a\r\n\r\n\r\n\r\nb\n\nc\n", "a\n\nb\n\nc"],
])("%s", (text, cleaned) => {
  expect(cleanEmailBodyUrls(text)).toBe(cleaned);
});
