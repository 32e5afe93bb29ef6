import { expect, test, vi } from "vitest";
import { cpuTimeOf } from "../../domain/testing.ts";
import { refuse } from "../core/refusal.ts";
import { htmlToText } from "./html.ts";
import { withTexts } from "./message-parts.ts";
import { readMail } from "./read-mail.ts";
import { mailAccount, mailTest, rawMail } from "./testing.ts";

const ENDLESS = 300_000;

test.each([
  ["nothing but opened tags", "<".repeat(ENDLESS)],
  ["an open comment in an open comment", "<!--".repeat(ENDLESS / 4)],
  ["styles that never end", "<style>".repeat(ENDLESS / 7)],
  ["nothing but blanks", " \n".repeat(ENDLESS)],
  ["blanks in disguise", `a${"&#9;".repeat(ENDLESS)}a`],
])("reading %s takes no longer than other text", async (_, html) => {
  expect(await cpuTimeOf(() => htmlToText(html))).toBeLessThan(2_000);
});

test("carriage returns without line feeds don't slow down reading headers", async () => {
  const headers = Buffer.from("MIME-\r".repeat(ENDLESS / 6));
  expect(await cpuTimeOf(() => withTexts(headers, undefined, [], undefined))).toBeLessThan(1_000);
});

test.each([
  ["no headers at all", "", { from: null, subject: null }],
  ["a thousand addresses", rawMail({ To: "a@b.test, ".repeat(1_000) }), { subject: null }],
  [
    "a subject with line breaks in disguise",
    rawMail({ Subject: "=?utf-8?Q?Hi=0D=0ABcc:_x@y.test?=" }),
    { subject: "Hi Bcc: x@y.test", bcc: [] },
  ],
  [
    "an unknown encoding",
    rawMail({ "Content-Type": "text/plain; charset=klingon" }, "Hello"),
    { text: expect.stringContaining("Hello") },
  ],
  ["an impossible date", rawMail({ Date: "Thu, 99 Foo 20255 25:61:00" }), { sentAt: null }],
  [
    "only an HTML text",
    rawMail({ "Content-Type": "text/html" }, "<script>x()</script><p>A &lt;b&gt; &amp; c</p>d"),
    { text: "A <b> & c\nd" },
  ],
])("a mail with %s is read", async (_, raw, read) => {
  expect(await readMail(Buffer.from(raw))).toMatchObject(read);
});

mailTest(
  "large attachments stay on the server until they are opened, but pictures are loaded with the text",
  async () => {
    const { client, connect, receive, fetch, threads } = await mailAccount();
    const part = (headers: string, body: string) => `--x\r\n${headers}\r\n\r\n${body}\r\n`;
    const picture = Buffer.from("picture").toString("base64");
    const large = `${"A".repeat(76)}\r\n`.repeat(460_000);
    const type = 'multipart/mixed; boundary="x"';
    await receive(
      rawMail(
        { Subject: "Files", "MIME-Version": "1.0", "Content-Type": type },
        [
          part("Content-Type: text/html", '<p>Look</p><img src="cid:pic@x">'),
          part(
            "Content-Type: image/png\r\nContent-ID: <pic@x>\r\nContent-Transfer-Encoding: base64",
            picture,
          ),
          part('Content-Type: text/csv; charset=latin1; name="../../a.csv"', "b\u00fccher"),
          part(
            'Content-Type: video/mp4; name="film.mp4"\r\nContent-Transfer-Encoding: base64',
            large,
          ),
          "--x--",
        ].join(""),
      ),
    );
    await connect();
    await fetch();
    const [thread] = await threads();
    expect(thread).toMatchObject({ has_attachments: 1 });
    const body = await client.call("POST", `/email-messages/${thread?.latest_message_id}/body`);
    expect(body.body).toEqual({
      body_text: "Look",
      body_html: expect.stringContaining(`<img src="data:image/png;base64,${picture}">`),
    });
    const files = client.account.all<{ id: string }>(
      "SELECT id, filename, download_status FROM email_attachments WHERE disposition = 'attachment'",
    );
    expect(files).toMatchObject([
      { filename: "../../a.csv", download_status: null },
      { filename: "film.mp4", download_status: "too_large" },
    ]);
  },
);

mailTest("an email with endless headers doesn't stop other emails", async () => {
  const { connect, receive, fetch, threads } = await mailAccount();
  const endless = "X-Endless: yes\r\n".repeat(200_000).trimEnd();
  await receive(rawMail({ Subject: "Long" }).replace("\r\n\r\n", `\r\n${endless}\r\n\r\n`));
  await connect();
  expect(await fetch()).toBe(1);
  expect(await threads()).toMatchObject([{ subject: "Long" }]);
});

mailTest(
  "if an email has endless texts, a few are shown and the others can be opened",
  async () => {
    const { client, connect, receive, fetch } = await mailAccount();
    const part = `--x\r\nContent-Type: text/plain\r\n\r\n${"word ".repeat(180_000)}\r\n`;
    const type = 'multipart/mixed; boundary="x"';
    const texts = [...Array(10).fill(part), "--x--"].join("");
    await receive(rawMail({ "MIME-Version": "1.0", "Content-Type": type }, texts));
    await connect();
    expect(await fetch()).toBe(1);
    const [mail] = client.account.all(
      `SELECT length(body_text) / 1000000 AS megabytes, (SELECT count(*) FROM email_attachments) AS attached
     FROM email_messages`,
    );
    expect(mail).toEqual({ megabytes: 1, attached: 8 });
  },
);

mailTest("an email that takes too long to read is stored with its headers", async () => {
  const { halvery, connect, receive, fetch, threads, messages } = await mailAccount();
  const stopped = refuse("STOPPED", "This took too long.");
  vi.spyOn(halvery.service.workers, "run").mockRejectedValueOnce(stopped);
  await receive(rawMail({ Subject: "Endless" }));
  await connect();
  expect(await fetch()).toBe(1);
  const [thread] = await threads();
  expect(thread?.subject).toBe("Endless");
  const text = expect.stringContaining("can't be shown");
  expect(await messages(thread?.thread_id)).toMatchObject([{ body_text: text }]);
});
