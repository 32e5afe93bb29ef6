import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test, vi } from "vitest";
import { smtpOptions } from "../../../domain/mail-servers.ts";
import { sendBySmtp } from "../mail/smtp.ts";
import { withImap } from "./mail-servers.ts";

test("errors of a shared service don't show which ports are open in its network", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const server = createServer();
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void server.close());
  const open = (server.address() as AddressInfo).port;
  const told = [1, open].flatMap((port) =>
    [true, false].map(async (secure) => {
      const servers = {
        username: "a",
        imap_host: "127.0.0.1",
        imap_port: port,
        imap_secure: secure,
        smtp_host: "127.0.0.1",
        smtp_port: port,
        smtp_secure: secure,
      };
      const login = { user: "a", pass: "b" };
      const letter = { from: "a@x.test", to: "b@x.test", text: "c" };
      const failures = [
        withImap(servers, login, false, async () => {}),
        sendBySmtp(smtpOptions(servers, login, false), letter, (reason) => reason),
      ];
      return Promise.all(failures.map((one) => one.catch((error: Error) => error.message)));
    }),
  );
  const all = (await Promise.all(told)).flat().map((words) => String(words).split(": ").at(-1));
  expect(new Set(all)).toEqual(new Set([expect.stringContaining("can't be connected to")]));
});
