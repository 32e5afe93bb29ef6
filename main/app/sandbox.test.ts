/** The program with a browser from a snap package, as Ubuntu's own: it writes nothing outside its one folder. */
import { spawnSync } from "node:child_process";
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { getDocument } from "pdfjs-dist/legacy/build/pdf.mjs";
import { expect, test } from "vitest";
import { snapFolder } from "../../shell/browser-profile.ts";
import { findBrowser } from "../../shell/find-browser.ts";
import { newDataDir, signUp, startProgram } from "./testing.ts";

const browser = findBrowser() ?? "";
/** Where it is a snap itself, all tests show the same. */
const canTry =
  !snapFolder(browser) && spawnSync("bwrap", ["--bind", "/", "/", "true"]).status === 0;

/** Answers the script that starts it. */
function snap(home: string, dataDir: string, folder: string): string {
  const [script, temporary] = [join(home, "browser"), join(home, "tmp")];
  for (const own of [folder, temporary]) mkdirSync(own, { recursive: true });
  const places = `--bind ${temporary} /tmp --bind ${folder} ${folder} --ro-bind ${dataDir} ${dataDir}`;
  const text = `#!/bin/sh
# In place of /snap/bin/chromium
exec bwrap --bind / / --dev /dev --proc /proc ${places} ${browser} "$@"`;
  writeFileSync(script, text, { mode: 0o755 });
  return script;
}

test.runIf(canTry)(
  "with a browser in a sandbox a record is printed, and what was typed is there after a restart",
  async () => {
    const [home, dataDir] = [newDataDir(), newDataDir()];
    const folder = join(home, "snap/chromium/common");
    const env = {
      HOME: home,
      HALVERY_BROWSER: snap(home, dataDir, folder),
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
    // Only the window's profile is left.
    expect(readdirSync(folder)).toHaveLength(1);

    const name = async () => {
      await page.getByRole("heading", { level: 1 }).waitFor();
      await page.evaluate("location.hash = '#/contacts'");
      await page.getByRole("button", { name: "New contact" }).click();
      return page.getByLabel("First name");
    };
    await (await name()).fill("Ben");
    first.process.kill("SIGTERM");
    await first.ended;
    page = await startProgram(dataDir, { env }).page();
    expect(await (await name()).inputValue()).toBe("Ben");
  },
);
