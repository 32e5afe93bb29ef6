import { expect, test, vi } from "vitest";
import { sendBySmtp } from "./smtp.ts";
import { mailSink } from "./testing.ts";

const message = { from: "a@shop.test", to: "b@shop.test", subject: "Hello", text: "Hello" };

test.each([
  ["refuses the recipient", "RCPT", "550 unknown", "MAIL_NOT_SENT", 0],
  ["breaks off before the text", "RCPT", undefined, "MAIL_NOT_SENT", 0],
  ["refuses the text", ".", "554 spam", "MAIL_NOT_SENT", 1],
  ["breaks off after the text", ".", undefined, "MAYBE_SENT", 1],
])(
  "if a mail server %s, the error says whether the email may have been sent",
  async (_, line, answer, code, times) => {
    const { url } = await mailSink(line, answer);
    const handOver = vi.fn((send) => send());
    const sending = sendBySmtp({ url, requireTLS: false }, message, undefined, handOver);
    await expect(sending).rejects.toMatchObject({ code });
    expect(handOver).toHaveBeenCalledTimes(times);
  },
);

test("an email that is cancelled in the last moment isn't sent", async () => {
  const { url, mails } = await mailSink();
  const takenBack = async () => {
    throw new Error("taken back");
  };
  const sending = sendBySmtp({ url, requireTLS: false }, message, undefined, takenBack);
  await expect(sending).rejects.toThrow("taken back");
  expect(await mails()).toEqual([]);
});

test("a mailbox can set its own timeout", async () => {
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
])("%s %s concerns the whole mailbox: %s", async (line, answer, isAbout) => {
  const { url } = await mailSink(line, answer);
  const sending = sendBySmtp({ url, requireTLS: false }, message);
  await expect(sending).rejects.toMatchObject({ details: { mailbox: isAbout } });
});

test("without a connection to the mail server, the email wasn't sent", async () => {
  const sending = sendBySmtp({ url: "smtp://127.0.0.1:1", requireTLS: false }, message);
  await expect(sending).rejects.toMatchObject({ code: "MAIL_NOT_SENT" });
});
