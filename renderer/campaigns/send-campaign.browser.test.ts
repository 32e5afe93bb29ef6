import { expect, test } from "vitest";
import { newDataDir, signUp, startProgram } from "../../main/app/testing.ts";
import { resendStandIn } from "../../service/core/providers/resend-testing.ts";

test("a campaign is sent as the page shows it, can be followed there, and resent to people who didn't open it", async () => {
  const resend = await resendStandIn(() => Date.now());
  const env = { ...resend.env, HALVERY_PUBLIC_URL: "https://shop.halvery.example" };
  const page = await startProgram(newDataDir(), { env }).page();
  const before = `
    await api.invoiceSettings.update({ business_name: "Maya", business_address: "Quay 1" });
    for (const name of ["Ada", "Ben", "Cleo"]) {
      await api.contacts.create({ first_name: name, email: name + "@x.example" });
    }
    await api.resend.connect("re_" + "x".repeat(20), "hi@shop.example", "Maya");
  `;
  await signUp(page, before);
  const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true });
  const answer = (name: string) => page.getByRole("dialog").getByRole("button", { name }).click();

  await page.evaluate(`location.hash = "#/campaigns/new"`);
  await button(/^Start blank/).press("Enter");
  await page.getByText("Give the campaign a name to continue.").waitFor();
  await page.getByLabel("Campaign name").fill("June");
  await page.getByText("Reaches 3 contacts with an email address.").waitFor();
  await page.getByLabel("Specific contacts").check();
  await page.getByText("Pick at least one contact.").waitFor();
  await page.getByLabel("All contacts").check();
  await button("Create draft").press("Enter");

  // Send right after the last key, before the pause of the autosave.
  await page.getByLabel("Subject line").fill("Summer hours");
  await button("Send").press("Enter");
  await button("Schedule for later…").press("Enter");
  await button("Confirm schedule").press("Enter");
  await page
    .getByRole("dialog")
    .getByText("Still to be replaced: “Write your email here…”")
    .waitFor();
  await answer("Cancel");
  // The panel is still open, with the chosen time.
  await button("Back").press("Enter");
  await button("Send now").press("Enter");
  await page
    .getByText("3 contacts get it now. People who match the audience later don't get it")
    .waitFor();
  await answer("Send now");
  await page.getByText("Queued 3 recipients.").waitFor();
  await page.getByText("3 in all").waitFor();
  await expect
    .poll(() => resend.mails.map(({ subject }) => subject))
    .toEqual(Array(3).fill("Summer hours"));
  await page.getByText("Sent.", { exact: true }).waitFor();
  // The activity log has one line for the campaign, not one for each recipient.
  const log = "api.activity.list({ limit: 2 }).then((list) => list.map(({ action }) => action))";
  expect(await page.evaluate(log)).toEqual(["campaign_started", "created"]);

  await button("Resend to non-openers").click();
  await page.getByText("Draft created for the people who did not open it.").waitFor();
  await button(/^Audience/).click();
  await page.getByText("Who got the first email and didn't open it").waitFor();
  await page.keyboard.press("Escape");
  await page.getByRole("link", { name: "Back to campaigns" }).click();
  await button(/^Sent ?1$/).click();
  await page.getByRole("row", { name: /^June All contacts Email Sent 3/ }).waitFor();
  expect(await page.getByRole("row").count()).toBe(2);
});
