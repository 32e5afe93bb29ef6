/** Measures how long a save takes on a shared service while other desktops load their lists. */
import { type ChildProcess, fork, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { collectPieces } from "../../bridge/json-text.ts";
import { signIn } from "../../main/account/auth-service.ts";
import { saveSessionToken, setSessionFolder } from "../../main/account/session.ts";
import { workerApi } from "../../main/account/worker-api.ts";
import { listContacts } from "../../main/ipc/contacts/list.ts";
import type { Figure } from "../bench.ts";
import { EXAMPLE_USER, endWithProcess, prepareAccount } from "./program.ts";

const DESKTOPS = 10;
const SAVES = 200;
const ENTRY = join(import.meta.dirname, "../../service/index.ts");

export async function sharedFigures(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), "halvery-bench-"));
  await prepareAccount(folder);
  const service = spawn(process.execPath, [ENTRY], {
    env: { ...process.env, HALVERY_SERVICE_DATA: folder },
    stdio: ["ignore", "pipe", "inherit"],
  });
  endWithProcess(service);
  const [said] = await once(service.stdout, "data");
  process.env.HV_WORKER_API_URL = /http:\S+/.exec(String(said))?.[0];
  keepNothing();
  const { token } = await signIn(EXAMPLE_USER.email, EXAMPLE_USER.password);
  // The desktops run in another process, because their work would slow down the measured saves.
  const desktops = endWithProcess(fork(import.meta.filename, [token]));
  await once(desktops, "message");

  const took: number[] = [];
  for (let i = 0; i < SAVES; i++) {
    const start = performance.now();
    await workerApi("/contacts", { method: "POST", body: { first_name: `New ${i}` } });
    took.push(performance.now() - start);
    await sleep(20);
  }
  await ended(desktops);
  await ended(service);
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
  const slow = took.sort((a, b) => a - b)[Math.floor(SAVES * 0.95)] ?? 0;
  return [{ name: "a save on a shared service under load", value: slow, most: 50, unit: "ms" }];
}

async function ended(child: ChildProcess): Promise<void> {
  child.kill();
  await once(child, "exit");
}

function keepNothing(): void {
  setSessionFolder("", { available: false, encrypt: () => new Uint8Array(), decrypt: () => "" });
}

/** Each desktop loads its list again and again. */
async function loadLists(token: string): Promise<void> {
  keepNothing();
  saveSessionToken(token);
  const desktop = async () => {
    for (;;) {
      await collectPieces(await listContacts());
      process.send?.("loaded");
    }
  };
  await Promise.all(Array.from({ length: DESKTOPS }, desktop));
}

if (process.argv[1] === import.meta.filename) await loadLists(process.argv[2] ?? "");
