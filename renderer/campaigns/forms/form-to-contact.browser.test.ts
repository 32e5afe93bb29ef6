import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { signedUpPage } from "../../../main/app/testing.ts";
import { openPage } from "../../testing/browser.ts";

const goTo = (page: Page, route: string) => page.evaluate(`location.hash = "#${route}"`);

/** Returns the address of a page with this content. Only a real server may show the program's pages in frames. */
async function website(html: string): Promise<string> {
  const server = createServer((_, reply) => reply.setHeader("content-type", "text/html").end(html));
  onTestFinished(() => void server.close());
  await once(server.listen(0, "127.0.0.1"), "listening");
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

test("the editor previews a form and keeps unsaved changes, visitors who fill in the form become contacts, and other websites can show it", async () => {
  const page = await signedUpPage();
  const home = page.getByRole("heading", { name: /Maya$/ });
  await home.waitFor();

  await goTo(page, "/campaigns/forms");
  await page.getByRole("button", { name: /^Contact me/ }).click();
  const preview = page.frameLocator('iframe[title="Preview of the form"]');
  await preview.getByRole("heading", { name: "Get in touch" }).waitFor();
  await page.getByLabel("Heading").fill("Your <b>project</b>");
  await page.getByRole("button", { name: "Add field" }).click();
  await page.getByLabel("Field label").last().fill("What would you like made?");
  await page.getByLabel("Field type").last().selectOption("select");
  await page.getByLabel("Choices").fill("Kitchen\nStairs");
  await page.getByLabel("Tag the contact with").fill("website, stairs");
  await preview.getByRole("heading", { name: "Your <b>project</b>" }).waitFor();
  await preview.getByText("Stairs").waitFor();

  const route = new URL(page.url()).hash.slice(1);
  await page.reload();
  await home.waitFor();
  await goTo(page, route);
  await page.getByText("Save to update the live form.").waitFor();
  await page.getByLabel("Heading").press("Control+s");
  await page.getByRole("button", { name: "Saved" }).waitFor();

  const url = await page.getByLabel("The form's link").inputValue();
  const guest = await openPage();
  await guest.context().unrouteAll({ behavior: "wait" });
  await guest.goto(url);
  await guest.getByLabel(/^Your name/).fill("Elena Marsh");
  await guest.getByLabel(/^Email/).fill("elena@marsh.example");
  await guest.getByLabel(/^How can we help/).fill("The bay in our front room");
  await guest.getByText("Stairs").click();
  // The service refuses forms that are filled in faster than a person can.
  await guest.waitForTimeout(2_000);
  await guest.getByRole("button", { name: "Send" }).click();
  await guest.getByText("Thank you!").waitFor();

  await goTo(page, "/campaigns/forms");
  await page.evaluate("navigator.clipboard.writeText = async (text) => { window.copied = text; }");
  await page.getByRole("button", { name: "Embed" }).click();
  await page.getByText("Embed code copied.").waitFor();
  // Within another website, on a phone, the whole form is visible without scrolling in its frame.
  await guest.setViewportSize({ width: 360, height: 700 });
  await guest.goto(await website(String(await page.evaluate("window.copied"))));
  await guest.frameLocator("iframe").getByRole("button", { name: "Send" }).waitFor();
  const hidden = "document.documentElement.scrollHeight - innerHeight";
  expect(await guest.frames()[1]?.evaluate(hidden)).toBe(0);

  await page.getByRole("link", { name: "Contact me" }).click();
  await page.getByRole("button", { name: "Submissions (1)" }).click();
  await page.getByText("What would you like made? Stairs").waitFor();
  await page.getByRole("link", { name: "Elena Marsh" }).click();
  await page.getByRole("heading", { name: "Elena Marsh" }).waitFor();
  expect(await page.getByText("stairs", { exact: true }).count()).toBeGreaterThan(0);
});
