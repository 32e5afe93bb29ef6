import { spawn } from "node:child_process";
import { once } from "node:events";
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { claimInstance } from "../shell/single-instance.ts";

const ROOT = join(import.meta.dirname, "..");

test("a start from the menu after an update installs nothing while the program is open", async () => {
  const root = mkdtempSync(join(tmpdir(), "halvery-open-"));
  onTestFinished(() => rmSync(root, { recursive: true, force: true, maxRetries: 10 }));
  for (const folder of ["bridge", "domain", "main", "scripts", "shell"]) {
    cpSync(join(ROOT, folder), join(root, folder), { recursive: true });
  }
  for (const folder of ["node_modules", "renderer", "service", "bin"])
    mkdirSync(join(root, folder));
  const phones = "node_modules/libphonenumber-js";
  symlinkSync(join(ROOT, phones), join(root, phones));
  for (const file of ["vite.config.ts", "vite.service.ts", "package-lock.json"]) {
    writeFileSync(join(root, file), "");
  }
  cpSync(join(ROOT, "package.json"), join(root, "package.json"));
  writeFileSync(join(root, "bin/npm"), `#!/bin/sh\ntouch ${root}/called; exit 1`, { mode: 0o755 });

  const HALVERY_DATA_DIR = join(root, "data");
  const open = await claimInstance(HALVERY_DATA_DIR, async () => []);
  if (!open.first) throw new Error("Somebody else holds a new folder.");
  open.onSecondStart(async () => "Halvery is open already.");
  const further = spawn(process.execPath, [join(root, "scripts/open.ts")], {
    env: {
      PATH: join(root, "bin"),
      HALVERY_DATA_DIR,
      HALVERY_BROWSER: "true",
      HALVERY_HEADLESS: "1",
    },
  });
  onTestFinished(() => void further.kill());
  const [text] = await once(further.stdout, "data");
  expect(String(text)).toBe("Halvery is open already.\n");
  expect(existsSync(join(root, "called"))).toBe(false);
});
