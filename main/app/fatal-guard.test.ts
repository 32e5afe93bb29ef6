import { spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { expect, test } from "vitest";

const GUARD = join(import.meta.dirname, "fatal-guard.ts");
/** Its exit code tells how often something was caught. */
const PROGRAM = `
  const { installFatalGuards } = await import(${JSON.stringify(GUARD)});
  installFatalGuards();
  let caught = 0;
  process.on("uncaughtException", () => caught++);
  for (const level of ["log", "error"]) setTimeout(() => console[level]("progress"));
  setTimeout(() => { throw new Error("nobody saw this coming"); }, 50);
  setTimeout(() => process.exit(Math.min(caught, 99)), 200);
`;

test("what nobody caught is told once, and a terminal that has gone is no failure", async () => {
  const program = spawn(process.execPath, ["--eval", PROGRAM]);
  let told = "";
  program.stderr.on("data", (part) => {
    told += part;
  });
  expect(await once(program, "close")).toEqual([1, null]);
  expect(told).toContain(
    "[fatal-guard] uncaughtException (origin=uncaughtException): Error: nobody",
  );

  const unheard = spawn(process.execPath, ["--eval", PROGRAM]);
  unheard.stdout.destroy();
  unheard.stderr.destroy();
  expect(await once(unheard, "exit")).toEqual([1, null]);
});
