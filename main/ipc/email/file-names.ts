/** Senders choose the names of attachments, which must not lead to another folder. */
import { join, resolve, sep } from "node:path";
import { withoutDirectionMarks } from "../../../domain/email-text.ts";
import { safeNormalize } from "../../../domain/text.ts";

const MAX_LENGTH = 200;
const MAX_EXTENSION_LENGTH = 20;
const RESERVED_NAME = /^(con|prn|aux|nul|(com|lpt)[\d¹²³])$/i;

/** These could run a program, so they are only shown in their folder. */
const RISKY_ATTACHMENT_EXTENSIONS = (
  ".exe .bat .cmd .com .msi .msp .mst .scr .pif .ps1 .psm1 .ps1xml .vbs .vbe .js .jse .wsf .wsh .hta .cpl .lnk .url .reg " +
  ".jar .jnlp .appref-ms .application .gadget .msc .scf .dll .sys .iso .img .vhd .vhdx .wim .chm .hlp .msix .appx .wsc .sct " +
  ".xll .iqy .slk .rdp .inf .ins .job .shb .shs .settingcontent-ms .library-ms .search-ms .diagcab .theme .themepack .website " +
  ".app .command .tool .terminal .action .workflow .scpt .pkg .mpkg .dmg .webloc .inetloc .fileloc .sh .bash .zsh .ksh .csh " +
  ".run .desktop .appimage .deb .rpm .snap .flatpakref .py .pyw .pyz .pl .rb .php .xpi .apk"
).split(" ");

export function isRiskyFile(name: string): boolean {
  const plain = withoutDirectionMarks(name)
    .replace(/[. ]+$/, "")
    .toLowerCase();
  return RISKY_ATTACHMENT_EXTENSIONS.some((extension) => plain.endsWith(extension));
}

export function sanitizeAttachmentFilename(name: unknown): string {
  const text = typeof name === "string" ? withoutDirectionMarks(safeNormalize(name, "NFC")) : "";
  const last = (text.split(/[/\\]/).at(-1) ?? "").replace(/^[a-z]:/i, "");
  const clean = trimDots(
    last
      // biome-ignore lint/suspicious/noControlCharactersInRegex: file names must not contain these characters
      .replace(/[\x00-\x1f\x7f<>:"|?*]/g, "_")
      .replace(/\.{2,}/g, "."),
  );
  const short = shorten(clean);
  const stem = (short.split(".")[0] ?? "").trim();
  return (RESERVED_NAME.test(stem) ? `_${short}` : short) || "attachment";
}

function trimDots(name: string): string {
  return name.replace(/^[. ]+/, "").replace(/[. ]+$/, "");
}

function shorten(name: string): string {
  if (name.length <= MAX_LENGTH) return name;
  const dot = name.lastIndexOf(".");
  const extension = dot >= 0 && name.length - dot <= MAX_EXTENSION_LENGTH ? name.slice(dot) : "";
  return (name.slice(0, MAX_LENGTH - extension.length) + extension).replace(/[. ]+$/, "");
}

export function safeAttachmentPath(folder: string, name: string): string {
  const path = join(folder, sanitizeAttachmentFilename(name));
  if (!isInsideFolder(folder, path)) {
    throw new Error("Refusing to write an attachment outside its folder.");
  }
  return path;
}

export function isInsideFolder(folder: unknown, path: unknown): boolean {
  if (typeof folder !== "string" || typeof path !== "string") return false;
  if (!folder || !path || path.includes("\0")) return false;
  const fold = (text: string) =>
    ["win32", "darwin"].includes(process.platform) ? text.toLowerCase() : text;
  return fold(resolve(path)).startsWith(fold(resolve(folder) + sep));
}
