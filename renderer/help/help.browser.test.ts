import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import type { BugReportRequest, MakersContact } from "../../bridge/contract/desktop.ts";
import { openPage } from "../testing/browser.ts";

const user = { id: "maya", email: "maya@shop.test", onboarding_completed_at: "2026-01-05" };
const noContact: MakersContact = { takesReports: false, email: null, site: null };

async function openHalvery(contact: MakersContact, report = (_: BugReportRequest): object => ({})) {
  const page = await openPage("", {
    api: {
      auth: { getActiveSession: () => ({ user }) },
      settings: { getAll: () => ({}), get: () => null, set: () => {} },
      bug: {
        contact: () => contact,
        systemInfo: () => ({ app_version: "1.2.3", platform: "linux" }),
        report,
      },
    },
  });
  await page.getByRole("navigation", { name: "Places" }).getByRole("link").first().waitFor();
  await page.evaluate("location.hash = '#/settings/emailIntegration'");
  await page.getByRole("heading", { name: "Email", exact: true }).waitFor();
  return page;
}

const openFeedback = (page: Page) => page.getByRole("button", { name: "Help & feedback" }).click();

test("each page links to its article, and articles link to each other and to pages", async () => {
  const page = await openHalvery(noContact);
  const heading = (name: string) => page.getByRole("heading", { name, level: 1 }).waitFor();
  await openFeedback(page);
  await page.getByRole("link", { name: "Read how this page works" }).click();
  await heading("Email integration");
  await page.getByRole("article").getByRole("link", { name: "Campaigns" }).click();
  await heading("Campaigns");
  await page.goBack();
  await heading("Email integration");
  await page.getByRole("article").getByRole("link", { name: "Settings → Email" }).click();
  await heading("Email");
  await page.evaluate("location.hash = '#/settings/help?article=gone'");
  await page.getByText("Article not found.").waitFor();
});

test("the text of a report is kept until it is sent, and the picture is optional", async () => {
  const sent: BugReportRequest[] = [];
  let refusal: object | null = { ok: false, message: "Too many reports." };
  const page = await openHalvery({ ...noContact, takesReports: true }, (report) => {
    sent.push(report);
    return refusal ?? { ok: true };
  });
  await openFeedback(page);
  const text = page.getByLabel("What happened?");
  await text.fill("  The oven burns. ");
  await page.keyboard.press("Escape");
  await openFeedback(page);
  await page.getByRole("button", { name: "Send" }).click();
  await page.getByText("Too many reports.").waitFor();
  refusal = null;
  const file = { name: "oven.png", mimeType: "image/png", buffer: Buffer.from("a picture") };
  const picture = page.locator("input[type=file]");
  await picture.setInputFiles({ ...file, name: "oven.pdf", mimeType: "application/pdf" });
  await page.getByText("Screenshot must be an image.").waitFor();
  await picture.setInputFiles(file);
  await page.getByText("oven.png").waitFor();
  await page.getByRole("button", { name: "Send" }).click();
  await page.getByRole("dialog").waitFor({ state: "detached" });
  const report = { kind: "bug", page: "/settings/emailIntegration", email: "maya@shop.test" };
  expect(sent).toEqual([
    { ...report, description: "The oven burns." },
    {
      ...report,
      description: "The oven burns.",
      screenshot_base64: `data:image/png;base64,${file.buffer.toString("base64")}`,
    },
  ]);
  await openFeedback(page);
  expect(await text.inputValue()).toBe("");
});

test("if reports can't be sent, the form says whom to ask", async () => {
  const page = await openHalvery(noContact);
  await openFeedback(page);
  await page.getByText("Please ask whoever set it up for you.").waitFor();

  const other = await openHalvery({ ...noContact, email: "help@shop.test" });
  await openFeedback(other);
  const link = other.getByRole("link", { name: "Write an email" });
  await expect
    .poll(() => link.getAttribute("href"))
    .toBe("mailto:help@shop.test?subject=Halvery&body=%0A%0AHalvery%201.2.3%2C%20linux");
});
