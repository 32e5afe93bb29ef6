/** One program for each user and data folder. A further start hands its arguments to the first one, and ends. */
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
       * The listener's answer is for the user of the further start. Without one, that start waits for this one's end
       * and takes its place.
       */
      onFurtherStart(listener: (args: string[]) => Promise<string | null>): void;
    }
  | { first: false; answer: string };

/** After 12 seconds, a first instance that neither answers nor ends is given up. */
const MAX_TRIES = 120;
const PAUSE_MS = 100;

/** `args` is asked only when there is a first instance to be told. */
export async function claimInstance(
  dataDir: string,
  args: () => Promise<string[]>,
): Promise<Instance> {
  try {
    mkdirSync(dataDir, { recursive: true, mode: 0o700 });
  } catch {
    // The program tells its user in a window.
  }
  const name = socketName(dataDir);
  const keyFile = join(dataDir, "instance-key");
  for (let tries = 1; ; tries++) {
    const server = await listen(name);
    if (server) return firstInstance(server, keyFile);
    const answer = await handOver(name, keyFile, await args());
    if (answer !== null) return { first: false, answer };
    if (tries === MAX_TRIES) throw new Error("Halvery is running already, but doesn't answer.");
    await sleep(PAUSE_MS);
  }
}

/** On Linux a name without a file: it vanishes with its process. */
function socketName(dataDir: string): string {
  // Containers may run under a user without a name.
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

/** Other users can reach the name as well, so only who can read the key file is heard. */
function firstInstance(server: Server, keyFile: string): Instance {
  const key = randomBytes(32).toString("hex");
  try {
    writeFileSync(keyFile, key, { mode: 0o600 });
  } catch (error) {
    // On a full disk the program still tells its user so; only further starts aren't heard.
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
  return { first: true, onFurtherStart: setListener };
}

/** Null when nobody answered. */
async function handOver(name: string, keyFile: string, args: string[]): Promise<string | null> {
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

/** Leaves the other direction open. */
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
