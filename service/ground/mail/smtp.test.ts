import { expect, test, vi } from "vitest";
import { sendBySmtp } from "./smtp.ts";
import { mailSink } from "./testing.ts";

const message = { from: "a@shop.test", to: "b@shop.test", subject: "Hello", text: "Hello" };

test.each([
  ["refuses the recipient", "RCPT", "550 unknown", "MAIL_NOT_SENT", 0],
  ["breaks off before the text", "RCPT", undefined, "MAIL_NOT_SENT", 0],
  ["refuses the text", ".", "554 spam", "MAIL_NOT_SENT", 1],
  ["breaks off after the text", ".", undefined, "MAYBE_SENT", 1],
])("a server that %s leaves a mail told as it is", async (_, line, answer, code, times) => {
  const { url } = await mailSink(line, answer);
  const handOver = vi.fn((send) => send());
  const sending = sendBySmtp({ url, requireTLS: false }, message, undefined, handOver);
  await expect(sending).rejects.toMatchObject({ code });
  expect(handOver).toHaveBeenCalledTimes(times);
});

test("a mail that is taken back in the last moment doesn't go out", async () => {
  const { url, mails } = await mailSink();
  const takenBack = async () => {
    throw new Error("taken back");
  };
  const sending = sendBySmtp({ url, requireTLS: false }, message, undefined, takenBack);
  await expect(sending).rejects.toThrow("taken back");
  expect(await mails()).toEqual([]);
});

test("a mailbox has its own patience with a server that is slow to answer", async () => {
  const { url } = await mailSink(".", "250-Looking for viruses");
  const mailbox = { url, requireTLS: false, socketTimeout: 200 };
  const sending = sendBySmtp(mailbox, message);
  await expect(sending).rejects.toMatchObject({ code: "MAYBE_SENT" });
});

test.each([
  ["RCPT", "550 5.2.2 Mailbox full, over quota", false],
  ["MAIL", "550 5.4.5 Daily user sending limit exceeded", true],
  [".", "554 5.2.0 SubmissionQuotaExceededException", true],
  [".", "552 5.3.4 Message size exceeds fixed limit", false],
  [".", "552 5.3.4 Larger than the outgoing message size limit", false],
  ["RCPT", "452 4.2.2 The recipient is over their daily receiving quota", false],
])("%s %s is about the mailbox: %s", async (line, answer, isAbout) => {
  const { url } = await mailSink(line, answer);
  const sending = sendBySmtp({ url, requireTLS: false }, message);
  await expect(sending).rejects.toMatchObject({ details: { mailbox: isAbout } });
});

test("a mail server that isn't there has taken nothing", async () => {
  const sending = sendBySmtp({ url: "smtp://127.0.0.1:1", requireTLS: false }, message);
  await expect(sending).rejects.toMatchObject({ code: "MAIL_NOT_SENT" });
});
