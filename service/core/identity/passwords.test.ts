import { readFile } from "node:fs/promises";
import { expect, test } from "vitest";
import { isPassword, NOBODYS_PASSWORD } from "./passwords.ts";

test("files can be read while many people sign in", async () => {
  let checked = 0;
  const check = async () => {
    expect(await isPassword("a guess", NOBODYS_PASSWORD)).toBe(false);
    checked++;
  };
  const all = Promise.all(Array.from({ length: 60 }, check));
  await readFile(import.meta.filename);
  expect(checked).toBeLessThan(20);
  await all;
});

test("known users don't wait behind strangers' guesses", async () => {
  let checked = 0;
  const guesses = Array.from({ length: 60 }, () =>
    isPassword("a guess", NOBODYS_PASSWORD, "stranger").then(() => checked++),
  );
  await isPassword("mine", NOBODYS_PASSWORD, "known");
  expect(checked).toBeLessThan(10);
  await Promise.all(guesses);
});
