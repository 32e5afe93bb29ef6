import { expect } from "vitest";
import { newDataDir, signUp, startProgram } from "../../main/app/testing.ts";
import { deliver, inMailbox, mailServer, mailTest, rawMail } from "../../service/email/testing.ts";

const OWN = "unseen@shop.test";

const unseenAtServer = () =>
  inMailbox(OWN, async (imap) => {
    await imap.mailboxOpen("INBOX");
    return (await imap.search({ seen: false })) || [];
  });

mailTest(
  "an email stays unread until it was on the screen, even if the user answers meanwhile",
  async () => {
    const own = mailServer?.mailbox(OWN);
    if (!own) return;
    const page = await startProgram(newDataDir()).page();
    const { email_address: email, ...servers } = own;
    await signUp(page, `await api.email.configure(${JSON.stringify({ ...servers, email })});`);
    const go = (route: string) => page.evaluate(`location.hash = "#/${route}"`);
    const checkMail = () =>
      page.evaluate(() =>
        document.querySelector<HTMLElement>("[aria-label^='Check for']")?.click(),
      );
    /** Checking the mail also tells the server what was read. */
    const untilAllSeen = () =>
      expect
        .poll(async () => {
          await checkMail();
          return unseenAtServer();
        })
        .toEqual([]);
    const write = (text: string, id: string) => {
      const references: Record<string, string> =
        id === "one" ? {} : { References: "<one@far.test>" };
      const headers = { Subject: "Tuesday?", "Message-ID": `<${id}@far.test>`, ...references };
      return deliver(OWN, rawMail(headers, text));
    };

    await write("A line of many.\r\n\r\n".repeat(100), "one");
    await go("inbox");
    await checkMail();
    await page.getByText("Tuesday?").click();
    await page.getByText("1 message").waitFor();
    const newEmail = page.getByRole("button", {
      name: "New email",
      exact: true,
      includeHidden: true,
    });
    await write("Or Wednesday?", "two");
    await checkMail();
    await newEmail.click();
    await untilAllSeen();
    expect(await page.getByText("Or Wednesday?").last().boundingBox()).toMatchObject({
      y: expect.toSatisfy((y) => y > 100 && y < 780),
    });

    await page.getByRole("button", { name: "Reply", exact: true }).click();
    await page.getByLabel("Message", { exact: true }).fill("Yes, ");
    await write("SORRY, not Tuesday!", "three");
    await checkMail();
    await newEmail.waitFor();
    await page.keyboard.type("Tuesday");
    await page.getByRole("button", { name: "Send reply" }).click();
    await page.getByText("3 messages").waitFor();
    await page.mouse.move(600, 400);
    await page.mouse.move(610, 400);
    expect(await unseenAtServer()).toHaveLength(1);

    await go("dashboard");
    await page.getByRole("link", { name: /emailed “Tuesday\?”/ }).click();
    await page.getByText("4 messages").waitFor();
    await untilAllSeen();
    await go("dashboard");
    await page.getByText("Every text and email has been read.").waitFor();
  },
);
