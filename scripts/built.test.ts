import { spawn } from "node:child_process";
import { once } from "node:events";
import {
  copyFileSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";

const DAY_SECONDS = 24 * 3_600;

test("an update leaves the files of a program that is still open, and deletes them after its end", async () => {
  const root = mkdtempSync(join(tmpdir(), "halvery-built-"));
  onTestFinished(() => rmSync(root, { recursive: true, force: true, maxRetries: 10 }));
  const write = (name: string, text: string) => {
    mkdirSync(join(root, name, ".."), { recursive: true });
    writeFileSync(join(root, name), text);
  };
  for (const source of ["renderer/app.ts", "bridge/page.ts", "domain/deals.ts"]) write(source, "");
  for (const source of ["vite.config.ts", "package-lock.json"]) write(source, "");
  write("package.json", `{ "type": "module" }`);
  write("node_modules/vite/package.json", "{}");
  write("node_modules/vite/bin/vite.js", `require("fs").mkdirSync(process.argv.at(-3));`);
  write(
    "scripts/start.ts",
    `import { builtPage } from "./built.ts";
     builtPage();
     console.error("It is open.");
     setInterval(() => {}, 1_000);`,
  );
  for (const name of ["scripts/built.ts", "scripts/install.mjs", "domain/durations.ts"]) {
    copyFileSync(join(import.meta.dirname, "..", name), join(root, name));
  }
  const folders = () =>
    readdirSync(join(root, "dist")).filter((name) => name.startsWith("production-"));

  let today = Date.now() / 1_000;
  async function openAfterUpdate() {
    today += DAY_SECONDS;
    utimesSync(join(root, "vite.config.ts"), today, today);
    const program = spawn(process.execPath, [join(root, "scripts/start.ts")]);
    onTestFinished(() => void program.kill());
    expect(String(await once(program.stderr, "data"))).toBe("It is open.\n");
    for (const name of folders()) utimesSync(join(root, "dist", name), 0, 0);
    return program;
  }
  const program = await openAfterUpdate();
  const first = folders();
  await openAfterUpdate();
  expect(folders()).toEqual(expect.arrayContaining(first));
  expect(folders()).toHaveLength(2);
  program.kill();
  await once(program, "close");
  await openAfterUpdate();
  expect(folders()).not.toEqual(expect.arrayContaining(first));
});
