import { type AddressInfo, createServer } from "node:net";
import { createInterface } from "node:readline";
import { expect, onTestFinished, test } from "vitest";
import { testService } from "../../testing.ts";
import { senderAddress, sendSystemEmail } from "./mail.ts";

test("emails go to the configured mail server, and their text is escaped", async () => {
  const lines: string[] = [];
  const server = createServer((socket) => {
    socket.write("220 ready\r\n");
    let isData = false;
    createInterface(socket).on("line", (line) => {
      lines.push(line);
      if (isData && line !== ".") return;
      isData = line === "DATA";
      socket.write(isData ? "354 go on\r\n" : "250 ok\r\n");
    });
  });
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  onTestFinished(() => void server.close());
  const { port } = server.address() as AddressInfo;

  const { service, call } = testService({
    ownComputer: false,
    env: {
      HALVERY_SMTP_URL: `smtp://127.0.0.1:${port}`,
      HALVERY_MAIL_FROM: "The shop <crm@shop.test>",
    },
  });
  expect(
    (await call("POST", "/signup", { email: "ana@shop.test", password: "correct horse" })).body,
  ).toMatchObject({ ok: true, sender: "crm@shop.test" });
  await sendSystemEmail(service, {
    to: "maya@shop.test",
    subject: "Hello",
    text: ["A <b>bold</b> name", "At www.shop.test"],
  });
  expect(lines).toContain("MAIL FROM:<crm@shop.test>");
  expect(lines).toContain("RCPT TO:<maya@shop.test>");
  expect(lines.join("\n")).toContain("&lt;b&gt;bold");
  expect(lines.join("\n")).toContain('<a href=3D"http://www.shop.test">www.shop.test</a>');
});

test("without a configured sender, emails come from the address that signs in at the mail server", () => {
  const senderAt = (url: string) =>
    senderAddress(testService({ env: { HALVERY_SMTP_URL: url } }).service);
  expect(senderAt("smtps://crm%40shop.test:secret@mail.shop.test")).toBe("crm@shop.test");
  expect(senderAt("smtp://127.0.0.1")).toBe("halvery@localhost");
});
