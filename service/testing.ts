/** Runs the real service in a temporary folder, without a port. Tests can set its clock. */

import { mkdtempSync, readdirSync, readlinkSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { setImmediate } from "node:timers/promises";
import { expect, onTestFinished } from "vitest";
import type { ArrivalsReply, PendingConnection } from "../domain/api/identity.ts";
import { DAY_MS } from "../domain/durations.ts";
import type { Service } from "./core/service.ts";
import type { Account } from "./core/store/account.ts";
import { createService, type ServiceOptions } from "./create-service.ts";

export interface TestService {
  service: Service;
  /** Sends a request without a token. */
  call: Call;
  as(token: string): Call;
  /** Sets the clock to a time, or moves it forward by milliseconds. */
  setTime(time: string | number): void;
  /** Moves the clock forward, and runs the jobs of each day. */
  passDays(days: number): Promise<void>;
  signUp(email?: string): Promise<Client>;
  restart(): void;
}

export interface Client {
  account: Account;
  token: string;
  call: Call;
}

type Call = <T = Record<string, unknown>>(
  method: string,
  path: string,
  body?: object,
) => Promise<{ status: number; body: T }>;

/** Locks the account's database for 400 ms, as an import in another process does. */
export function lockBriefly({ path }: Account): void {
  const other = new DatabaseSync(path);
  other.exec("BEGIN IMMEDIATE");
  setTimeout(() => other.close(), 400);
}

/** Locks the account's database until the returned connection is closed. */
export async function lockDatabase({ path }: Account): Promise<DatabaseSync> {
  // This process may still hold the lock until the next event.
  await setImmediate();
  const other = new DatabaseSync(path);
  other.exec("BEGIN IMMEDIATE");
  return other;
}

/** Creates a request whose body ends only when the test calls `end`. */
export function slowRequest(url: string, type: string, body: string) {
  const { promise, resolve } = Promise.withResolvers<void>();
  const stream = new ReadableStream({
    async pull(sink) {
      await promise;
      sink.enqueue(Buffer.from(body));
      sink.close();
    },
  });
  const headers = { "content-type": type };
  const request = new Request(url, { method: "POST", headers, body: stream, duplex: "half" });
  return { request, end: resolve };
}

/** Confirms in the window the connection that was made in the browser. */
export async function confirmConnection(
  { call }: Pick<Client, "call">,
  about: Partial<PendingConnection>,
): Promise<void> {
  const { arrivals } = (await call<ArrivalsReply>("GET", "/arrivals")).body;
  const [arrival] = arrivals;
  expect(arrivals).toMatchObject([about]);
  expect((await call("POST", `/arrivals/${arrival?.id}/accept`)).status).toBe(200);
}

/** Lists the files that this process has open in a folder. Works only on Linux. */
export function openFiles(folder: string): string[] {
  return readdirSync("/proc/self/fd").flatMap((fd) => {
    try {
      const path = readlinkSync(`/proc/self/fd/${fd}`);
      return path.startsWith(folder) ? [path] : [];
    } catch {
      // The file was closed meanwhile.
      return [];
    }
  });
}

let accountCount = 0;

export function testService(options: Partial<ServiceOptions> = {}): TestService {
  const dataDir = options.dataDir ?? mkdtempSync(join(tmpdir(), "halvery-service-"));
  let time = Date.parse("2027-03-01T09:00:00Z");
  const start = () =>
    createService({ now: () => new Date(time), ownComputer: true, ...options, dataDir });
  let service = start();
  onTestFinished(() => {
    service.close();
    if (!options.dataDir) rmSync(dataDir, { recursive: true, force: true });
  });

  const caller =
    (token?: string): Call =>
    async <T>(method: string, path: string, body?: object) => {
      const reply = await service.fetch(
        new Request(`http://service${path}`, {
          method,
          headers: {
            ...(body && { "content-type": "application/json" }),
            ...(token && { authorization: `Bearer ${token}` }),
          },
          body: body ? JSON.stringify(body) : undefined,
        }),
      );
      const content = await reply.text();
      return { status: reply.status, body: (content ? JSON.parse(content) : null) as T };
    };
  const call = caller();

  return {
    get service() {
      return service;
    },
    call,
    as: caller,
    setTime(to) {
      time = typeof to === "number" ? time + to : Date.parse(to);
    },
    async passDays(days) {
      for (let day = 0; day < days; day++) {
        time += DAY_MS;
        await service.tick();
      }
    },
    restart() {
      service.close();
      service = start();
    },
    async signUp(email = `person${++accountCount}@example.test`) {
      const login = { email, password: "correct horse" };
      type Reply = { token?: string; user: { id: string } };
      let { body } = await call<Reply>("POST", "/signup", login);
      if (!body.token) {
        // On a shared service, the user would open a link in an email.
        service.directory.run("UPDATE identities SET email_verified_at = created_at");
        ({ body } = await call<Reply>("POST", "/login", login));
      }
      const { token = "", user } = body;
      return {
        token,
        get account() {
          return service.account(user.id);
        },
        call: caller(token),
      };
    },
  };
}
