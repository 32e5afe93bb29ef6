import { type AddressInfo, createServer } from "node:net";
import { createInterface } from "node:readline";
import { expect, onTestFinished, test } from "vitest";
import { sendBySmtp } from "./smtp.ts";

/** A mail server that answers one line in its own way, or ends the connection there. */
async function mailServer(line: string, answer?: string): Promise<string> {
  const server = createServer((socket) => {
    socket.write("220 ready\r\n");
    socket.on("error", () => {});
    let isData = false;
    createInterface(socket).on("line", (got) => {
      if (isData && got !== ".") return;
      isData = got === "DATA";
      if (got.startsWith(line)) return answer ? socket.write(`${answer}\r\n`) : socket.destroy();
      socket.write(isData ? "354 go on\r\n" : "250 ok\r\n");
    });
  });
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  onTestFinished(() => void server.close());
  return `smtp://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

test.each([
  ["refuses the recipient", "RCPT", "550 unknown", "MAIL_NOT_SENT"],
  ["breaks off before the text", "RCPT", undefined, "MAIL_NOT_SENT"],
  ["refuses the text", ".", "554 spam", "MAIL_NOT_SENT"],
  ["breaks off after the text", ".", undefined, "MAYBE_SENT"],
])("a server that %s leaves a mail told as it is", async (_, line, answer, code) => {
  const url = await mailServer(line, answer);
  const message = { from: "a@shop.test", to: "b@shop.test", subject: "Hello", text: "Hello" };
  await expect(sendBySmtp({ url, requireTLS: false }, message)).rejects.toMatchObject({ code });
});

test("a mail server that isn't there has taken nothing", async () => {
  const message = { from: "a@shop.test", to: "b@shop.test", subject: "Hello", text: "Hello" };
  const sending = sendBySmtp({ url: "smtp://127.0.0.1:1", requireTLS: false }, message);
  await expect(sending).rejects.toMatchObject({ code: "MAIL_NOT_SENT" });
});
