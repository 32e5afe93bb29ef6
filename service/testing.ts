/** The real service in a folder of its own, without a port, with a clock that tests move. */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import { createService, type Service, type ServiceOptions } from "./service.ts";
import type { Account } from "./store/account.ts";

export interface TestService {
  service: Service;
  /** Sets the clock, or moves it on by milliseconds. */
  setTime(time: string | number): void;
  /** A new account, signed in. */
  signUp(email?: string): Promise<Client>;
  /** The same data in a new process, as it were. */
  restart(): void;
}

export interface Client {
  account: Account;
  token: string;
  /** One request; answers status and JSON. */
  call<T = Record<string, unknown>>(
    method: string,
    path: string,
    body?: object,
  ): Promise<{ status: number; body: T }>;
}

let people = 0;

export function testService(options: Partial<ServiceOptions> = {}): TestService {
  const dataDir = options.dataDir ?? mkdtempSync(join(tmpdir(), "halvery-service-"));
  let time = Date.parse("2027-03-01T09:00:00Z");
  const start = () => createService({ now: () => new Date(time), ...options, dataDir });
  let service = start();
  onTestFinished(() => {
    service.close();
    if (!options.dataDir) rmSync(dataDir, { recursive: true, force: true });
  });

  return {
    get service() {
      return service;
    },
    setTime(to) {
      time = typeof to === "number" ? time + to : Date.parse(to);
    },
    restart() {
      service.close();
      service = start();
    },
    async signUp(email = `person${++people}@example.test`) {
      const request = (method: string, path: string, body?: object, token?: string) =>
        service.fetch(
          new Request(`http://service${path}`, {
            method,
            headers: token ? { authorization: `Bearer ${token}` } : {},
            body: body ? JSON.stringify(body) : undefined,
          }),
        );
      const reply = await request("POST", "/signup", { email, password: "correct horse" });
      const { token, user } = (await reply.json()) as { token: string; user: { id: string } };
      return {
        token,
        get account() {
          return service.account(user.id);
        },
        async call<T>(method: string, path: string, body?: object) {
          const answer = await request(method, path, body, token);
          const content = await answer.text();
          return { status: answer.status, body: (content ? JSON.parse(content) : null) as T };
        },
      };
    },
  };
}
