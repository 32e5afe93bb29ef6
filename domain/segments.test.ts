import { expect, test } from "vitest";
import { countSmsSegments, GSM7_BASIC_CHARS } from "./segments.ts";

const a = (count: number) => "a".repeat(count);

test.each([
  ["", 1, "gsm7", 0, 160],
  [a(160), 1, "gsm7", 160, 160],
  [a(161), 2, "gsm7", 161, 153],
  [a(306), 2, "gsm7", 306, 153],
  [a(307), 3, "gsm7", 307, 153],
  [`${a(159)}€`, 2, "gsm7", 161, 153],
  // The € doesn't fit into the rest of the first message.
  [`${a(152)}€${a(152)}`, 3, "gsm7", 306, 153],
  [`${a(10)}é`, 1, "gsm7", 11, 160],
  [`${a(69)}ç`, 1, "ucs2", 70, 70],
  [`${a(70)}—`, 2, "ucs2", 71, 67],
  [`${a(66)}🙂${a(66)}`, 3, "ucs2", 134, 67],
])("%j", (text, segments, encoding, units, perSegment) => {
  expect(countSmsSegments(text)).toEqual({ segments, encoding, units, perSegment });
});

test("the alphabet is complete", () => expect(GSM7_BASIC_CHARS.size).toBe(127));
