import { expect, test } from "vitest";
import { accentVariables, darkAccentColour, hexToRgbTriplet } from "./accents.ts";

test("an accent gives its variables for either theme", () => {
  expect(accentVariables("blue", "light")).toMatchObject({
    "--accent": "#2563EB",
    "--accent-strong": "#1D4ED8",
    "--accent-text": "#2563EB",
    "--accent-rgb": "37 99 235",
    "--accent-soft": "rgba(37,99,235,0.09)",
  });
  expect(accentVariables("no such accent", "dark")).toMatchObject({
    "--accent": "#DC2626",
    "--accent-text": "#F87171",
    "--accent-soft": "rgba(185,28,28,0.18)",
  });
});

test.each([
  ["#B91C1C", "185 28 28"],
  ["#0af", "0 170 255"],
  ["1e40af80", "30 64 175"],
  ["crimson", "185 28 28"],
  ["", "185 28 28"],
])("%j reads as %s", (hex, triplet) => expect(hexToRgbTriplet(hex)).toBe(triplet));

test("a tag in an accent's colour finds its dark partner", () => {
  expect(darkAccentColour("#b91c1c")).toBe("#DC2626");
  expect(darkAccentColour("#123456")).toBeNull();
});
