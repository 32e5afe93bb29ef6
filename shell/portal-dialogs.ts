/**
 * The file dialogs of a Linux desktop. Unlike the browser's, they have titles, and the user chooses the folder before
 * the content has to be ready.
 */
import { createWriteStream, existsSync, readFileSync } from "node:fs";
import { rename, rm } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { fileURLToPath } from "node:url";
import type { DesktopBus } from "./desktop-bus.ts";
import { isInPieces } from "./file-dialogs.ts";
import { NOT_SAVED } from "./native-dialogs.ts";
import type { Shell } from "./shell.ts";

type Dialogs = Pick<Shell, "saveAs" | "chooseFiles">;

const DESKTOP = { name: "org.freedesktop.portal.Desktop", path: "/org/freedesktop/portal/desktop" };
const CHOOSER = { ...DESKTOP, interface: "org.freedesktop.portal.FileChooser" };
/** Milliseconds until the desktop has to confirm that it shows the dialog. */
const CONFIRM_TIMEOUT_MS = 5_000;

export function dialogsOfDesktop(bus: DesktopBus, fallback: Dialogs): Dialogs {
  let hasDialogs = true;
  let count = 0;

  /** Returns the chosen paths, an empty list if the user cancels, or null if there is no such dialog. */
  async function openDialog(
    member: string,
    title: string,
    options: object,
  ): Promise<string[] | null> {
    const token = `halvery${++count}`;
    const sender = bus.ownName.slice(1).replaceAll(".", "_");
    const request = `${DESKTOP.path}/request/${sender}/${token}`;
    const { promise: chosen, resolve } = Promise.withResolvers<string[]>();
    const answer = { path: request, interface: "org.freedesktop.portal.Request" };
    const stopListening = bus.onSignal(answer, "Response", ([code, results]) => {
      const { uris } = results as { uris?: { value: string[] } };
      resolve(code === 0 ? (uris?.value ?? []).map((uri) => fileURLToPath(uri)) : []);
    });
    const given = { ...options, handle_token: bus.variant("s", token) };
    const { promise: late, reject } = Promise.withResolvers<never>();
    const timer = setTimeout(reject, CONFIRM_TIMEOUT_MS);
    try {
      await Promise.race([bus.call(CHOOSER, member, "ssa{sv}", ["", title, given]), late]);
    } catch {
      hasDialogs = false;
      stopListening();
      return null;
    } finally {
      clearTimeout(timer);
    }
    return chosen.finally(stopListening);
  }

  return {
    async saveAs(name, content, title = "Save file") {
      const options = {
        current_name: bus.variant("s", name),
        current_folder: bus.variant("ay", Buffer.from(`${downloadsFolder()}\0`)),
      };
      const chosen = hasDialogs ? await openDialog("SaveFile", title, options) : null;
      if (!chosen) return fallback.saveAs(name, content, title);
      const [path = null] = chosen;
      if (path !== null) await write(path, content);
      return path;
    },
    async chooseFiles(wanted = {}) {
      const { extensions, multiple = false, title = "Open file" } = wanted;
      const endings = extensions?.map((extension) => `*.${extension}`);
      // One entry for all types, because users rarely want to choose between them.
      const filter = endings && [[endings.join(", "), endings.map((ending) => [0, ending])]];
      const options = {
        multiple: bus.variant("b", multiple),
        ...(filter && { filters: bus.variant("a(sa(us))", filter) }),
      };
      return (
        (hasDialogs && (await openDialog("OpenFile", title, options))) ||
        fallback.chooseFiles(wanted)
      );
    },
  };
}

/** The folder has a different name in each language. */
function downloadsFolder(): string {
  const settings = join(
    process.env.XDG_CONFIG_HOME || join(homedir(), ".config"),
    "user-dirs.dirs",
  );
  const text = existsSync(settings) ? readFileSync(settings, "utf8") : "";
  const [, folder = "$HOME/Downloads"] = /^XDG_DOWNLOAD_DIR="(.+)"/m.exec(text) ?? [];
  return folder.replace("$HOME", homedir());
}

/** Writes to a temporary file first, so that a failure doesn't destroy an existing file. */
async function write(path: string, content: Parameters<Shell["saveAs"]>[1]): Promise<void> {
  const unfinished = `${path}.part`;
  const pieces = isInPieces(content) ? content : [content];
  try {
    await pipeline(Readable.from(pieces), createWriteStream(unfinished));
    await rename(unfinished, path);
  } catch (error) {
    await rm(unfinished, { force: true }).catch(() => {});
    // Errors of the content are thrown unchanged.
    throw (error as NodeJS.ErrnoException).syscall ? new Error(NOT_SAVED, { cause: error }) : error;
  }
}
