import { expect } from "vitest";
import { mailAccount, mailTest, rawMail } from "./testing.ts";

const part = (headers: string, body: string) => `--x\r\n${headers}\r\n\r\n${body}\r\n`;
const picture = (name: string, type = "image/png", size = 30) =>
  part(
    `Content-Type: ${type}\r\nContent-ID: <${name}>\r\nContent-Transfer-Encoding: base64`,
    Buffer.alloc(size, name).toString("base64").replace(/.{76}/g, "$&\r\n"),
  );
const html = (text: string) => part("Content-Type: text/html; charset=utf-8", text);
const plain = (text: string) => part("Content-Type: text/plain", text);
const letter = (...parts: string[]) =>
  rawMail(
    { "MIME-Version": "1.0", "Content-Type": 'multipart/mixed; boundary="x"' },
    `${parts.join("")}--x--`,
  );

async function read(mail: string | Buffer) {
  const { client, connect, atServer, fetch, threads } = await mailAccount();
  await atServer((imap) => imap.append("INBOX", mail));
  await connect();
  await fetch();
  const [thread] = await threads();
  const path = `/email-messages/${thread?.latest_message_id}/body`;
  const { body } = await client.call<{ body_text: string; body_html: string }>("POST", path);
  const files = client.account.all<{ filename: string; content_type: string }>(
    "SELECT filename, content_type FROM email_attachments WHERE disposition = 'attachment'",
  );
  return { ...body, thread, files: files.map((file) => file.content_type) };
}

mailTest("all texts that follow each other are shown", async () => {
  const mixed = letter(html("<p>First</p>"), plain("Second"), html("<b>Third</b>"));
  expect((await read(mixed)).body_html).toMatch(/First.*Second.*Third/s);
});

mailTest("a text with a file name is shown as the email if there is no other text", async () => {
  const report = part('Content-Type: text/html; name="report.html"', "<p>Sold: 3</p>");
  expect(await read(letter(report, picture("chart")))).toMatchObject({
    body_html: "<p>Sold: 3</p>",
    files: ["text/html", "image/png"],
  });
  expect((await read(letter(plain("Look"), report))).files).toEqual(["text/html"]);
});

mailTest(
  "pictures are shown within the text if it uses them, and otherwise as attachments",
  async () => {
    const text = html(`<img src="cid:in%40text"><img src="cid:drawn">`);
    const drawing = picture("drawn", "image/svg+xml");
    const seen = await read(letter(text, picture("in@text"), picture("beside"), drawing));
    expect(seen.body_html).toMatch(/^<img src="data:image\/png;base64,\w+"><img src="cid:drawn">$/);
    expect(seen.files).toEqual(["image/png", "image/svg+xml"]);
    expect(seen.thread?.has_attachments).toBe(1);
  },
);

mailTest("a picture that is used ten thousand times isn't copied that often", async () => {
  const text = html(`<img src="cid:pic">\r\n`.repeat(10_000));
  const { body_html } = await read(letter(text, picture("pic", "image/png", 20_000)));
  expect(body_html).toContain("data:image/png");
  expect(body_html.length).toBeLessThan(25_000_000);
});

mailTest("a text that is too long says so, and can be opened as an attachment", async () => {
  const long = `<p>${"word ".repeat(15)}</p>\r\n`.repeat(14_000);
  const seen = await read(letter(plain("Short"), html(long)));
  expect(seen.body_html).toMatch(/^<p>— This email is too long to be shown/);
  expect(seen.files).toEqual(["text/html"]);
});

const PRINTABLE = "MIME-Version: 1.0\r\nContent-Transfer-Encoding: quoted-printable";
mailTest.for([
  ["UTF-8", Buffer.from("From: Jörg <j@far.test>\r\nSubject: Grüße\r\n\r\nZoé\r\n")],
  ["UTF-8 in disguise", Buffer.from(`From: Jörg <j@far.test>\r\n${PRINTABLE}\r\n\r\nZo=C3=A9\r\n`)],
  [
    "UTF-8 under another name",
    Buffer.from(
      "From: Jörg <j@far.test>\r\nContent-Type: text/plain; charset=iso-8859-1\r\n\r\nZoé\r\n",
    ),
  ],
  ["Latin", Buffer.from("From: Jörg <j@far.test>\r\n\r\nZoé\r\n", "latin1")],
  [
    "what only the page names",
    Buffer.from(
      `From: =?utf-8?Q?J=C3=B6rg?= <j@far.test>\r\n${PRINTABLE}\r\nContent-Type: text/html\r\n\r\n` +
        '<meta http-equiv="Content-Type" content="text/html; charset=macintosh">Zo=8E\r\n',
    ),
  ],
])("%s is read also where it isn't declared", async ([, raw]) => {
  const { thread, body_text } = await read(raw as Buffer);
  expect([thread?.from_name, body_text.trim()]).toEqual(["Jörg", "Zoé"]);
});
