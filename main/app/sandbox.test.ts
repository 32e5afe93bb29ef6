/**
 * Tests the program with a browser from a snap package, as Ubuntu has it. Such a browser can only write in one folder.
 */
import { spawnSync } from "node:child_process";
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { getDocument } from "pdfjs-dist/legacy/build/pdf.mjs";
import { expect, test } from "vitest";
import { snapFolder } from "../../shell/browser-profile.ts";
import { findBrowser } from "../../shell/find-browser.ts";
import { newDataDir, signUp, startProgram } from "./testing.ts";

const browser = findBrowser() ?? "";
/** If the browser itself is a snap, the other tests cover this already. */
const canTry =
  !snapFolder(browser) && spawnSync("bwrap", ["--bind", "/", "/", "true"]).status === 0;

/** Writes a script that starts the browser in a sandbox like a snap's. Returns its path. */
function sandboxScript(home: string, dataDir: string, folder: string): string {
  const [script, temporary] = [join(home, "browser"), join(home, "tmp")];
  for (const path of [folder, temporary]) mkdirSync(path, { recursive: true });
  const mounts = `--bind ${temporary} /tmp --bind ${folder} ${folder} --ro-bind ${dataDir} ${dataDir}`;
  const text = `#!/bin/sh
# In place of /snap/bin/chromium
exec bwrap --bind / / --dev /dev --proc /proc ${mounts} ${browser} "$@"`;
  writeFileSync(script, text, { mode: 0o755 });
  return script;
}

test.runIf(canTry)(
  "with a browser in a sandbox, printing works, and unsaved text is still there after a restart",
  async () => {
    const [home, dataDir] = [newDataDir(), newDataDir()];
    const folder = join(home, "snap/chromium/common");
    const env = {
      HOME: home,
      HALVERY_BROWSER: sandboxScript(home, dataDir, folder),
      HALVERY_DIALOG_DIR: home,
    };
    const first = startProgram(dataDir, { env });
    let page = await first.page();
    const id = await signUp<string>(
      page,
      `return (await api.contacts.create({ first_name: "Ada" })).id;`,
    );
    const file = await page.evaluate<string>(`api.pdf.exportRecord("contact", "${id}")`);
    const printed = await getDocument(new Uint8Array(readFileSync(file))).promise;
    const { items } = await (await printed.getPage(1)).getTextContent();
    expect(items).toContainEqual(expect.objectContaining({ str: "Ada" }));
    // Only the window's profile must remain in the folder.
    expect(readdirSync(folder)).toHaveLength(1);

    const openNameField = async () => {
      await page.getByRole("heading", { level: 1 }).waitFor();
      await page.evaluate("location.hash = '#/contacts'");
      await page.getByRole("button", { name: "New contact" }).click();
      return page.getByLabel("First name");
    };
    await (await openNameField()).fill("Ben");
    first.process.kill("SIGTERM");
    await first.ended;
    page = await startProgram(dataDir, { env }).page();
    expect(await (await openNameField()).inputValue()).toBe("Ben");
  },
);
