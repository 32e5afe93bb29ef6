/** Adds the program to the system's menu, and lets it open links such as "halvery-v2:…". */
import { execFile } from "node:child_process";
import { mkdirSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";

const run = promisify(execFile);

export interface LinkScheme {
  /** Such as "halvery-v2". */
  scheme: string;
  name: string;
  icon: string;
  /** The program and its arguments. The link is added as the last one. */
  command: string[];
}

/** Rejects if the system refuses. On macOS, only packaged programs can register links. */
export async function registerLinkScheme(link: LinkScheme): Promise<void> {
  if (process.platform === "linux") await registerOnLinux(link);
  else if (process.platform === "win32") await registerOnWindows(link);
}

async function registerOnLinux({ scheme, name, icon, command }: LinkScheme): Promise<void> {
  const folder = join(process.env.XDG_DATA_HOME || join(homedir(), ".local/share"), "applications");
  const entry = [
    "[Desktop Entry]",
    "Type=Application",
    `Name=${name}`,
    `Icon=${icon}`,
    `Exec=${command.map(quoted).join(" ")} %u`,
    `StartupWMClass=${name}`,
    "Categories=Office;ContactManagement;",
    `MimeType=x-scheme-handler/${scheme};`,
  ];
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, `${scheme}.desktop`), `${entry.join("\n")}\n`);
  await run("xdg-mime", ["default", `${scheme}.desktop`, `x-scheme-handler/${scheme}`]);
}

/**
 * Desktop entries need two escapes: as an argument, and as a value of the file. Simple words get no quotes, because
 * some programs can't read them.
 */
function quoted(argument: string): string {
  if (/^[\w./+-]+$/.test(argument)) return argument;
  const text = argument.replace(/["`$\\]/g, "\\$&").replaceAll("%", "%%");
  return `"${text.replaceAll("\\", "\\\\")}"`;
}

async function registerOnWindows({ scheme, name, command }: LinkScheme): Promise<void> {
  const key = `HKCU\\Software\\Classes\\${scheme}`;
  const line = [...command, "%1"].map((argument) => `"${argument}"`).join(" ");
  await run("reg", ["add", key, "/ve", "/d", `URL:${name}`, "/f"]);
  await run("reg", ["add", key, "/v", "URL Protocol", "/d", "", "/f"]);
  await run("reg", ["add", `${key}\\shell\\open\\command`, "/ve", "/d", line, "/f"]);
}
