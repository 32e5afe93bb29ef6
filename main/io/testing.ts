/** The page's `api`, with file dialogs that the test answers. */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import type { Shell } from "../../shell/shell.ts";
import { registerDataHandlers } from "../ipc/data/index.ts";
import type { Endpoint } from "../ipc/endpoint.ts";
import { registerImportHandlers } from "../ipc/import.ts";
import { testDesktop } from "../ipc/testing.ts";

/** The open dialog returns the file given to `choose`. */
export async function dataDesktop(
  ...registrations: ((endpoint: Endpoint, shell: Shell) => void)[]
) {
  const folder = mkdtempSync(join(tmpdir(), "halvery-data-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  let chosen: string[] = [];
  const saved = new Map<string, string>();
  const opened: string[] = [];
  const shell = {
    chooseFiles: async () => chosen,
    openExternal: async (url) => void opened.push(url),
    printToPdf: async (html, { headerHtml = "" } = {}) => Buffer.from(headerHtml + html),
    async saveAs(name, content) {
      const isWhole = typeof content === "string" || content instanceof Uint8Array;
      const pieces = isWhole ? [Buffer.from(content)] : await Array.fromAsync(content);
      saved.set(name, Buffer.concat(pieces).toString());
      return `/home/${name}`;
    },
  } as Partial<Shell> as Shell;
  const run = await testDesktop(
    (endpoint) => {
      registerDataHandlers(endpoint, shell);
      registerImportHandlers(endpoint, shell);
    },
    ...registrations.map((register) => (endpoint: Endpoint) => register(endpoint, shell)),
  );
  const writeFile = (name: string, content: string) => {
    const path = join(folder, name);
    writeFileSync(path, content);
    return path;
  };
  return {
    ...run,
    put: writeFile,
    saved,
    opened,
    async choose(name: string, content: string, kind: "contacts" | "backup" = "contacts") {
      chosen = [writeFile(name, content)];
      return (await run.api.import.openDialog(kind)) ?? "";
    },
  };
}
