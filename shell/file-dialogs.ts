/** Asks the user where to save, and what to open. */
import { randomUUID } from "node:crypto";
import { mkdtemp, readdir, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, extname, join } from "node:path";
import type { OwnWindow } from "./own-window.ts";
import { SHELL_PATH, type ToPage } from "./page/messages.ts";
import type { ChooseOptions, Shell } from "./shell.ts";

export interface FileDialogs extends Pick<Shell, "saveAs" | "chooseFiles"> {
  /** Answers the page's requests for what a dialog saves, and takes what one opens. */
  handle(request: Request): Promise<Response | null>;
  close(): Promise<void>;
}

/** Without dialogs, for tests: saves into the folder, and opens what lies in its folder "open". */
export function dialogsWithin(folder: string): FileDialogs {
  return {
    async saveAs(name, content) {
      const path = join(folder, basename(name));
      await writeFile(path, content);
      return path;
    },
    async chooseFiles({ extensions, multiple } = {}) {
      const open = join(folder, "open");
      const names = (await readdir(open).catch(() => [])).sort();
      const fitting = names.filter((name) => !extensions || extensions.includes(endingOf(name)));
      return fitting.slice(0, multiple ? undefined : 1).map((name) => join(open, name));
    },
    handle: async () => null,
    close: async () => {},
  };
}

/** `own` is our own window, or null for a page in an ordinary browser. */
export function dialogsOfBrowser(
  tellPage: (message: ToPage) => void,
  own: () => OwnWindow | null,
): FileDialogs {
  const answers = new Map<string, (request: Request) => Response | Promise<Response>>();
  let uploads: Promise<string> | undefined;

  function offer(answer: (request: Request) => Response | Promise<Response>): string {
    const path = `${SHELL_PATH}${randomUUID()}`;
    answers.set(path, answer);
    return path;
  }

  /** Files from an ordinary browser come without their path, so they are kept here until the end. */
  function receiveFiles(accept: string, multiple: boolean): Promise<string[]> {
    const paths: string[] = [];
    return new Promise((resolve) => {
      const upload = offer(async (request) => {
        if (request.method === "DELETE") {
          answers.delete(upload);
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
      /** Null when the user gave the download up. */
      const { promise: taken, resolve: setTaken } = Promise.withResolvers<string | null>();
      let failure: unknown;
      /** A content that can't be had would pass for a disk that is full. */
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
        answers.delete(path);
      }
    },
    chooseFiles({ extensions, multiple = false }: ChooseOptions = {}) {
      const accept = extensions?.map((extension) => `.${extension}`).join(",") ?? "";
      const window = own();
      return window ? window.chooseFiles(accept, multiple) : receiveFiles(accept, multiple);
    },
    async handle(request) {
      return (await answers.get(new URL(request.url).pathname)?.(request)) ?? null;
    },
    async close() {
      if (uploads) await rm(await uploads, { recursive: true, force: true });
    },
  };
}

export function isInPieces(content: string | object): content is AsyncIterable<Uint8Array> {
  return typeof content === "object" && Symbol.asyncIterator in content;
}

function endingOf(name: string): string {
  return extname(name).slice(1).toLowerCase();
}
