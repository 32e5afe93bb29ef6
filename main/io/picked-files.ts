/** The page may only read files that the user has chosen in a dialog since the program started. */
import { existsSync } from "node:fs";
import { resolve } from "node:path";
import type { Shell } from "../../shell/shell.ts";

const pickedImportFiles = new Set<string>();

export async function pickFile(
  shell: Shell,
  extensions: string[],
  title: string,
): Promise<string | null> {
  const [path = null] = await shell.chooseFiles({ extensions, title });
  if (path !== null) pickedImportFiles.add(normalizePickedPath(path));
  return path;
}

/** Returns the absolute path. */
export function assertPickedFile(path: unknown): string {
  const isPath = typeof path === "string" && path !== "" && !path.includes("\0");
  if (!isPath || !pickedImportFiles.has(normalizePickedPath(path))) {
    throw new Error("Choose the file again with the file picker.");
  }
  if (!existsSync(path)) throw new Error("File not found");
  return resolve(path);
}

function normalizePickedPath(path: string): string {
  const full = resolve(path);
  return ["win32", "darwin"].includes(process.platform) ? full.toLowerCase() : full;
}
