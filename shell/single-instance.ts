/**
 * Each user and data folder has one running program. A second start passes its arguments to the first one, and ends.
 */
import { createHash, randomBytes, timingSafeEqual } from "node:crypto";
import { mkdirSync, readFileSync, unlinkSync, writeFileSync } from "node:fs";
import { connect, createServer, type Server, type Socket } from "node:net";
import { userInfo } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";

export type Instance =
  | {
      first: true;
      /**
       * The second start shows the returned text to its user. If it is null, the second start waits until this program
       * ends, and replaces it.
       */
      onSecondStart(listener: (args: string[]) => Promise<string | null>): void;
    }
  | { first: false; answer: string };

/** After 12 seconds without an answer, the start fails. */
const MAX_TRIES = 120;
const PAUSE_MS = 100;

/** `args` is called only if another instance is running. */
export async function claimInstance(
  dataDir: string,
  args: () => Promise<string[]>,
): Promise<Instance> {
  try {
    mkdirSync(dataDir, { recursive: true, mode: 0o700 });
  } catch {
    // The program shows this error later in a window.
  }
  const name = socketName(dataDir);
  const keyFile = join(dataDir, "instance-key");
  for (let tries = 1; ; tries++) {
    const server = await listen(name);
    if (server) return firstInstance(server, keyFile);
    const answer = await passArguments(name, keyFile, await args());
    if (answer !== null) return { first: false, answer };
    if (tries === MAX_TRIES) throw new Error("Halvery is running already, but doesn't answer.");
    await sleep(PAUSE_MS);
  }
}

/** On Linux, the name isn't a file and disappears with the process. */
function socketName(dataDir: string): string {
  // In containers, the user may have no name.
  const user = process.getuid?.() ?? userInfo().username;
  const folder = createHash("sha256").update(dataDir).digest("hex").slice(0, 16);
  if (process.platform === "linux") return `\0halvery-${user}-${folder}`;
  if (process.platform === "win32") return `\\\\.\\pipe\\halvery-${user}-${folder}`;
  return join(dataDir, "instance.sock");
}

function listen(name: string): Promise<Server | null> {
  const server = createServer({ allowHalfOpen: true });
  return new Promise((resolve, reject) => {
    server.once("listening", () => resolve(server));
    server.once("error", (error: NodeJS.ErrnoException) =>
      error.code === "EADDRINUSE" ? resolve(null) : reject(error),
    );
    server.listen(name);
  });
}

/** Other users can connect to the socket too, so a caller has to know the content of the key file. */
function firstInstance(server: Server, keyFile: string): Instance {
  const key = randomBytes(32).toString("hex");
  try {
    writeFileSync(keyFile, key, { mode: 0o600 });
  } catch (error) {
    // On a full disk, the program still starts, to tell the user about it. Second starts can't reach it then.
    console.error("[shell] Further starts can't be heard:", (error as Error).message);
  }
  const { promise: ready, resolve: setListener } =
    Promise.withResolvers<(args: string[]) => Promise<string | null>>();
  server.unref();
  server.on("connection", async (socket: Socket) => {
    const message = await readAll(socket).catch(() => "");
    if (!sameText(message.slice(0, key.length), key)) return socket.destroy();
    const listener = await ready;
    const args = JSON.parse(message.slice(key.length)) as string[];
    socket.end((await listener(args).catch(() => null)) ?? "");
  });
  return { first: true, onSecondStart: setListener };
}

/** Returns null if nobody has answered. */
async function passArguments(
  name: string,
  keyFile: string,
  args: string[],
): Promise<string | null> {
  try {
    const key = readFileSync(keyFile, "utf8");
    const socket = connect(name);
    socket.end(key + JSON.stringify(args));
    return (await readAll(socket)) || null;
  } catch (error) {
    const stale = (error as NodeJS.ErrnoException).code === "ECONNREFUSED";
    if (stale && process.platform !== "linux") unlinkSync(name);
    return null;
  }
}

/** Waits until the other side has sent everything. The socket can still send. */
function readAll(socket: Socket): Promise<string> {
  return new Promise((resolve, reject) => {
    let text = "";
    socket.setEncoding("utf8");
    socket.on("data", (part) => {
      text += part;
    });
    socket.on("end", () => resolve(text)).on("error", reject);
  });
}

function sameText(a: string, b: string): boolean {
  return a.length === b.length && timingSafeEqual(Buffer.from(a), Buffer.from(b));
}
