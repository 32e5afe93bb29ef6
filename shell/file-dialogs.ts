/** Asks the user where to save a file, and which files to open. */
import { randomUUID } from "node:crypto";
import { mkdtemp, readdir, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, extname, join } from "node:path";
import type { OwnWindow } from "./own-window.ts";
import { SHELL_PATH, type ToPage } from "./page/messages.ts";
import type { ChooseOptions, Shell } from "./shell.ts";

export interface FileDialogs extends Pick<Shell, "saveAs" | "chooseFiles"> {
  /** Answers the page's requests for files that are being saved, and receives files that the user has chosen. */
  handle(request: Request): Promise<Response | null>;
  close(): Promise<void>;
}

/** For tests: saves files into the folder, and opens those in its subfolder "open". */
export function dialogsInFolder(folder: string): FileDialogs {
  return {
    async saveAs(name, content) {
      const path = join(folder, basename(name));
      await writeFile(path, content);
      return path;
    },
    async chooseFiles({ extensions, multiple } = {}) {
      const open = join(folder, "open");
      const names = (await readdir(open).catch(() => [])).sort();
      const fitting = names.filter((name) => !extensions || extensions.includes(extensionOf(name)));
      return fitting.slice(0, multiple ? undefined : 1).map((name) => join(open, name));
    },
    handle: async () => null,
    close: async () => {},
  };
}

/** `own` returns our own window, or null if the page is shown in an ordinary browser. */
export function dialogsOfBrowser(
  tellPage: (message: ToPage) => void,
  own: () => OwnWindow | null,
): FileDialogs {
  const handlers = new Map<string, (request: Request) => Response | Promise<Response>>();
  let uploads: Promise<string> | undefined;

  function offer(answer: (request: Request) => Response | Promise<Response>): string {
    const path = `${SHELL_PATH}${randomUUID()}`;
    handlers.set(path, answer);
    return path;
  }

  /** Ordinary browsers upload files without their path, so they are stored here until the program ends. */
  function receiveFiles(accept: string, multiple: boolean): Promise<string[]> {
    const paths: string[] = [];
    return new Promise((resolve) => {
      const upload = offer(async (request) => {
        if (request.method === "DELETE") {
          handlers.delete(upload);
          resolve(paths);
        } else if (request.method === "POST") {
          uploads ??= mkdtemp(join(tmpdir(), "halvery-"));
          const folder = await mkdtemp(join(await uploads, "file-"));
          const name = new URL(request.url).searchParams.get("name") ?? "";
          const path = join(folder, basename(name) || "file");
          await writeFile(path, Buffer.from(await request.arrayBuffer()));
          paths.push(path);
        }
        return new Response(null, { status: 204 });
      });
      tellPage({ upload, accept, multiple });
    });
  }

  return {
    async saveAs(name, content) {
      /** Resolves with null if the user cancels the download. */
      const { promise: taken, resolve: setTaken } = Promise.withResolvers<string | null>();
      let failure: unknown;
      /** Remembers an error of the content. Otherwise it would look like a full disk. */
      async function* pieces() {
        try {
          if (isInPieces(content)) yield* content;
          else yield Buffer.from(content);
          setTaken(name);
        } catch (error) {
          failure = error;
          throw error;
        } finally {
          setTaken(null);
        }
      }
      const headers = {
        "content-type": "application/octet-stream",
        "content-disposition": `attachment; filename*=UTF-8''${encodeURIComponent(name)}`,
      };
      const path = offer(() => new Response(ReadableStream.from(pieces()), { headers }));
      const saved = own()?.savedPath(path) ?? taken;
      tellPage({ download: path });
      try {
        const place = await saved;
        if (failure) throw failure;
        return place;
      } catch (error) {
        throw failure ?? error;
      } finally {
        handlers.delete(path);
      }
    },
    chooseFiles({ extensions, multiple = false }: ChooseOptions = {}) {
      const accept = extensions?.map((extension) => `.${extension}`).join(",") ?? "";
      const window = own();
      return window ? window.chooseFiles(accept, multiple) : receiveFiles(accept, multiple);
    },
    async handle(request) {
      return (await handlers.get(new URL(request.url).pathname)?.(request)) ?? null;
    },
    async close() {
      if (uploads) await rm(await uploads, { recursive: true, force: true });
    },
  };
}

export function isInPieces(content: string | object): content is AsyncIterable<Uint8Array> {
  return typeof content === "object" && Symbol.asyncIterator in content;
}

function extensionOf(name: string): string {
  return extname(name).slice(1).toLowerCase();
}
