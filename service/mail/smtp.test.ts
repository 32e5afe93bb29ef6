import { expect, test } from "vitest";
import { sendBySmtp } from "./smtp.ts";
import { mailSink } from "./testing.ts";

test.each([
  ["refuses the recipient", "RCPT", "550 unknown", "MAIL_NOT_SENT"],
  ["breaks off before the text", "RCPT", undefined, "MAIL_NOT_SENT"],
  ["refuses the text", ".", "554 spam", "MAIL_NOT_SENT"],
  ["breaks off after the text", ".", undefined, "MAYBE_SENT"],
])("a server that %s leaves a mail told as it is", async (_, line, answer, code) => {
  const { url } = await mailSink(line, answer);
  const message = { from: "a@shop.test", to: "b@shop.test", subject: "Hello", text: "Hello" };
  await expect(sendBySmtp({ url, requireTLS: false }, message)).rejects.toMatchObject({ code });
});

test("a mail server that isn't there has taken nothing", async () => {
  const message = { from: "a@shop.test", to: "b@shop.test", subject: "Hello", text: "Hello" };
  const sending = sendBySmtp({ url: "smtp://127.0.0.1:1", requireTLS: false }, message);
  await expect(sending).rejects.toMatchObject({ code: "MAIL_NOT_SENT" });
});
