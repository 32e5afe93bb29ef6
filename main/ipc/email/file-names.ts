/** Names and places of downloaded attachments. What a sender calls a file decides nothing about where it goes. */
import { join, resolve, sep } from "node:path";
import { unturned } from "../../../domain/email-text.ts";
import { normalized } from "../../../domain/text.ts";

const LONGEST = 200;
const LONGEST_ENDING = 20;
const DEVICES = /^(con|prn|aux|nul|(com|lpt)[\d¹²³])$/i;

/** Files that can run a program; these are only ever shown in their folder. */
const RISKY_ATTACHMENT_EXTENSIONS = (
  ".exe .bat .cmd .com .msi .msp .mst .scr .pif .ps1 .psm1 .ps1xml .vbs .vbe .js .jse .wsf .wsh .hta .cpl .lnk .url .reg " +
  ".jar .jnlp .appref-ms .application .gadget .msc .scf .dll .sys .iso .img .vhd .vhdx .wim .chm .hlp .msix .appx .wsc .sct " +
  ".xll .iqy .slk .rdp .inf .ins .job .shb .shs .settingcontent-ms .library-ms .search-ms .diagcab .theme .themepack .website " +
  ".app .command .tool .terminal .action .workflow .scpt .pkg .mpkg .dmg .webloc .inetloc .fileloc .sh .bash .zsh .ksh .csh " +
  ".run .desktop .appimage .deb .rpm .snap .flatpakref .py .pyw .pyz .pl .rb .php .xpi .apk"
).split(" ");

export function isRiskyFile(name: string): boolean {
  const plain = unturned(name)
    .replace(/[. ]+$/, "")
    .toLowerCase();
  return RISKY_ATTACHMENT_EXTENSIONS.some((ending) => plain.endsWith(ending));
}

export function sanitizeAttachmentFilename(given: unknown): string {
  const text = typeof given === "string" ? unturned(normalized(given, "NFC")) : "";
  const last = (text.split(/[/\\]/).at(-1) ?? "").replace(/^[a-z]:/i, "");
  const clean = trimmed(
    last
      // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what no file name may hold
      .replace(/[\x00-\x1f\x7f<>:"|?*]/g, "_")
      .replace(/\.{2,}/g, "."),
  );
  const short = shortened(clean);
  const stem = (short.split(".")[0] ?? "").trim();
  return (DEVICES.test(stem) ? `_${short}` : short) || "attachment";
}

function trimmed(name: string): string {
  return name.replace(/^[. ]+/, "").replace(/[. ]+$/, "");
}

function shortened(name: string): string {
  if (name.length <= LONGEST) return name;
  const dot = name.lastIndexOf(".");
  const ending = dot >= 0 && name.length - dot <= LONGEST_ENDING ? name.slice(dot) : "";
  return (name.slice(0, LONGEST - ending.length) + ending).replace(/[. ]+$/, "");
}

/** The path of a file or folder of that name in the folder. */
export function safeAttachmentPath(folder: string, name: string): string {
  const path = join(folder, sanitizeAttachmentFilename(name));
  if (!isInsideFolder(folder, path)) {
    throw new Error("Refusing to write an attachment outside its folder.");
  }
  return path;
}

export function isInsideFolder(folder: unknown, candidate: unknown): boolean {
  if (typeof folder !== "string" || typeof candidate !== "string") return false;
  if (!folder || !candidate || candidate.includes("\0")) return false;
  const fold = (path: string) =>
    ["win32", "darwin"].includes(process.platform) ? path.toLowerCase() : path;
  return fold(resolve(candidate)).startsWith(fold(resolve(folder) + sep));
}
