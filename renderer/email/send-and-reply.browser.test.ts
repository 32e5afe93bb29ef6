import { expect } from "vitest";
import { newDataDir, signUp, startProgram } from "../../main/app/testing.ts";
import { deliver, inMailbox, mailServer, mailTest, rawMail } from "../../service/email/testing.ts";

mailTest("new emails, replies and forwarded emails reach their recipients", async () => {
  const own = mailServer?.mailbox("own@shop.test");
  if (!own) return;
  const page = await startProgram(newDataDir()).page();
  const { email_address: email, ...servers } = own;
  const before = `
    await api.email.configure(${JSON.stringify({ ...servers, email })});
    const ada = { first_name: "{{email}}", last_name: "Reyes", email: "ada@far.test" };
    return (await api.contacts.create(ada)).id;
  `;
  const contact = await signUp<string>(page, before);
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  const fill = (label: string, text: string) => page.getByLabel(label, { exact: true }).fill(text);

  async function startAndWrite() {
    await page.reload();
    await page.getByRole("heading", { name: /Maya$/ }).waitFor();
    await page.evaluate(`location.hash = "#/contacts/${contact}"`);
    await page.locator("header").getByRole("button", { name: "Email" }).click();
  }
  await startAndWrite();
  await fill("Subject", "Your stairs, {{first_name}}");
  await fill("Message", "Hello {{last_name}}");
  // The typed text is still there after a crash.
  await startAndWrite();
  await page.locator('input[type="file"][multiple]').setInputFiles({
    name: "stairs.txt",
    mimeType: "text/plain",
    buffer: Buffer.from("13 steps"),
  });
  await page.getByText("8 bytes of 18 MB").waitFor();
  await press("Send");
  await page.getByText("Email sent.").waitFor();

  const lastSent = () =>
    inMailbox("world", async (imap) => {
      await imap.mailboxOpen("INBOX");
      const mail = await imap.fetchOne("*", { source: true });
      return mail ? String(mail.source) : "";
    });
  const source = await lastSent();
  expect(source).toContain("X-RcptTo: ada@far.test");
  expect(source).toContain("Subject: Your stairs, {{email}}");
  expect(source).toContain("Hello Reyes");
  expect(source).toContain(Buffer.from("13 steps").toString("base64"));

  const part = (name: string, text: string) =>
    `--x\r\nContent-Type: text/plain${name}\r\n\r\n${text}\r\n`;
  const headers = {
    Subject: "Which oak?",
    "Message-ID": "<oak@far.test>",
    "Content-Type": 'multipart/mixed; boundary="x"',
  };
  const parts = [part("", "Light or dark?"), part('; name="oak.txt"', "two samples"), "--x--"];
  await deliver("own@shop.test", rawMail(headers, parts.join("")));
  await page.evaluate("location.hash = '#/inbox'");
  await press("Check for new mail");
  await page.getByText("Which oak?").click();
  await press("Forward");
  await page.getByText("oak.txt").last().waitFor();
  await fill("To", "eve@far.test");
  await press("Send");
  await page.getByRole("dialog").waitFor({ state: "detached" });
  const forwarded = await lastSent();
  expect(forwarded).toContain("X-RcptTo: eve@far.test");
  expect(forwarded).toContain("Subject: Fwd: Which oak?");
  expect(forwarded).toContain(Buffer.from("two samples").toString("base64"));

  await press("Reply all");
  await fill("Message", "Dark, please.");
  // Before the reply is sent, it shows what a colleague has answered meanwhile.
  const theirs = { to: "ada@far.test", subject: "Re: Which oak?", body: "Light, says Ben" };
  const answer = JSON.stringify({ ...theirs, in_reply_to: "<oak@far.test>" });
  await page.evaluate(`api.email.send(${answer})`);
  await press("Send reply");
  await page.getByRole("dialog").getByText("Light, says Ben").waitFor();
  expect(await lastSent()).toContain("Light, says Ben");
  await press("Send reply");
  await page.getByText("3 messages").waitFor();
  const reply = await lastSent();
  expect(reply).toContain("In-Reply-To: <oak@far.test>");
  expect(reply).toContain("Subject: Re: Which oak?");

  // This email was sent before the reply, but arrives after it.
  const late = rawMail({ Subject: "Re: Which oak?", References: "<oak@far.test>" }, "Light!");
  const earlier = new Date(Date.now() - 60_000);
  await inMailbox("own@shop.test", (imap) => imap.append("INBOX", late, [], earlier));
  await press("Check for new mail");
  await press("New email");
  await page.getByText("4 messages").waitFor();
});
