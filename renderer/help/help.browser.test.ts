import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import type { BugReportRequest, MakersContact } from "../../bridge/contract/desktop.ts";
import { openPage } from "../testing/browser.ts";

const user = { id: "maya", email: "maya@shop.test", onboarding_completed_at: "2026-01-05" };
const nobody: MakersContact = { takesReports: false, email: null, site: null };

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

const ask = (page: Page) => page.getByRole("button", { name: "Help & feedback" }).click();

test("each page leads to its article, and articles to each other and back into the program", async () => {
  const page = await openHalvery(nobody);
  const heading = (name: string) => page.getByRole("heading", { name, level: 1 }).waitFor();
  await ask(page);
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

test("a report waits until it is taken, and has a picture only if one was given", async () => {
  const sent: BugReportRequest[] = [];
  let refusal: object | null = { ok: false, message: "Too many reports." };
  const page = await openHalvery({ ...nobody, takesReports: true }, (report) => {
    sent.push(report);
    return refusal ?? { ok: true };
  });
  await ask(page);
  const words = page.getByLabel("What happened?");
  await words.fill("  The oven burns. ");
  await page.keyboard.press("Escape");
  await ask(page);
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
  await ask(page);
  expect(await words.inputValue()).toBe("");
});

test("where nobody takes reports, the form says whom to ask", async () => {
  const page = await openHalvery(nobody);
  await ask(page);
  await page.getByText("Please ask whoever set it up for you.").waitFor();

  const other = await openHalvery({ ...nobody, email: "help@shop.test" });
  await ask(other);
  const link = other.getByRole("link", { name: "Write an email" });
  await expect
    .poll(() => link.getAttribute("href"))
    .toBe("mailto:help@shop.test?subject=Halvery&body=%0A%0AHalvery%201.2.3%2C%20linux");
});
