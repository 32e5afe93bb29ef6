import { spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { expect, test } from "vitest";

const GUARD = join(import.meta.dirname, "fatal-guard.ts");
/** Exits with the number of uncaught exceptions. */
const PROGRAM = `
  const { installFatalGuards } = await import(${JSON.stringify(GUARD)});
  installFatalGuards();
  let caught = 0;
  process.on("uncaughtException", () => caught++);
  for (const level of ["log", "error"]) setTimeout(() => console[level]("progress"));
  setTimeout(() => { throw new Error("nobody saw this coming"); }, 50);
  setTimeout(() => process.exit(Math.min(caught, 99)), 200);
`;

test("uncaught errors are logged once, and a closed terminal causes no further errors", async () => {
  const program = spawn(process.execPath, ["--eval", PROGRAM]);
  let output = "";
  program.stderr.on("data", (part) => {
    output += part;
  });
  expect(await once(program, "close")).toEqual([1, null]);
  expect(output).toContain(
    "[fatal-guard] uncaughtException (origin=uncaughtException): Error: nobody",
  );

  const withoutTerminal = spawn(process.execPath, ["--eval", PROGRAM]);
  withoutTerminal.stdout.destroy();
  withoutTerminal.stderr.destroy();
  expect(await once(withoutTerminal, "exit")).toEqual([1, null]);
});
