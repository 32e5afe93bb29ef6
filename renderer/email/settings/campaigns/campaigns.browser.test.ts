import { expect, test } from "vitest";
import type { ResendStatus } from "../../../../domain/api/campaigns/sending.ts";
import { openPage } from "../../../testing/browser.ts";

const user = { id: "maya", email: "maya@example.test", onboarding_completed_at: "2026-01-05" };
const domains = [
  { name: "shop.example", verified: true, status: "verified" },
  { name: "letters.example", verified: false, status: "pending" },
];

test("Resend can be connected, the sender can use another domain, and limits must be whole numbers", async () => {
  let status: Partial<ResendStatus> = { connected: false };
  const limits: unknown[] = [];
  const typedNext = Promise.withResolvers<void>();
  const page = await openPage("", {
    api: {
      auth: { getActiveSession: () => ({ user }) },
      settings: { getAll: () => ({}), get: () => null, set: () => {} },
      email: { mailboxes: () => [], microsoftStatus: () => ({ configured: false }) },
      resend: {
        status: () => status,
        domains: () => ({ domains, stale: false }),
        connect(_: string, from_email: string, from_name: string | null) {
          const domain = "shop.example";
          status = { connected: true, tracking_enabled: false, domain, from_email, from_name };
          return { domain_verified: true, domain, domains_found: 2 };
        },
        updateSender({ from_email }: { from_email: string }) {
          status = { ...status, from_email };
          return { domain_verified: false, domain: "letters.example" };
        },
      },
      sendingSettings: {
        get: () => ({
          daily_email_send_cap: null,
          sent_today: 3,
          timezone: "UTC",
          domain_caps: [],
        }),
        async update(...change: unknown[]) {
          limits.push(change);
          await typedNext.promise;
          return {};
        },
      },
    },
  });
  await page.getByRole("heading", { level: 1 }).waitFor();
  await page.evaluate('location.hash = "#/settings/emailIntegration?tab=campaigns"');

  const connect = page.getByRole("button", { name: "Connect Resend" });
  await page.getByLabel("From email").fill("hello@shop.example");
  await page.getByLabel("Resend API key").fill(`re_${"x".repeat(15)}`);
  expect(await connect.isDisabled()).toBe(true);
  await page.getByLabel("Resend API key").fill(`re_${"x".repeat(16)} `);
  await connect.click();
  await page.getByText("Resend connected — shop.example is verified.").waitFor();
  await page.getByRole("img", { name: "Delivery tracking is not set up" }).waitFor();

  await page.getByRole("button", { name: "Change" }).click();
  await page.getByLabel("Address before the @").fill("");
  await page.getByLabel("Sending domain").selectOption("letters.example");
  await page.getByText("is not a complete email address").waitFor();
  await page.getByLabel("Address before the @").fill("maya");
  await page.getByText("letters.example is not verified in Resend yet").waitFor();
  await page.getByRole("button", { name: "Save" }).first().click();
  await page.getByText("Sender updated — letters.example is not verified").waitFor();
  expect(status.from_email).toBe("maya@letters.example");

  const cap = page.getByLabel("Emails per day").first();
  const save = page.getByRole("button", { name: "Save" });
  for (const typed of ["12.5", "-1", "many"]) {
    await cap.fill(typed);
    expect(await save.isDisabled()).toBe(true);
  }
  await cap.fill(" 0 ");
  await save.click();
  await cap.fill("5");
  typedNext.resolve();
  await page.getByText("Daily limit set to 0.").waitFor();
  expect(await cap.inputValue()).toBe("5");
  expect(limits).toEqual([[0, undefined, { daily_email_send_cap: null }]]);
});
