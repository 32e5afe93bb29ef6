import { expect, test } from "vitest";
import { openPage } from "../testing/browser.ts";

const user = (id: string, fields: object = {}) => ({
  id,
  email: `${id}@shop.test`,
  display_name: null,
  first_name: null,
  last_name: null,
  is_admin: 0,
  created_at: "2026-05-01T09:00:00Z",
  email_verified: true,
  last_login_at: null,
  phone_count: 0,
  sms_suspended: 0,
  voice_suspended: 0,
  ...fields,
});

function open(is_admin: number, calls: unknown[][] = []) {
  let users = [
    user("ops", { is_admin: 1 }),
    user("maya", { last_name: "Okafor", phone_count: 1, voice_suspended: 1 }),
  ];
  return openPage("?again#/settings/admin", {
    api: {
      auth: {
        getActiveSession: () => ({
          user: {
            id: "ops",
            email: "ops@shop.test",
            display_name: "Ops",
            email_verified: 1,
            is_admin,
            onboarding_completed_at: "2026-01-01T00:00:00Z",
          },
        }),
      },
      settings: { getAll: () => ({}), get: () => null, set: () => {} },
      dashboard: { setupChecklist: () => ({ steps: [] }) },
      admin: {
        async listUsers({ text = "" }) {
          const found = users.filter((row) => `${row.email} ${row.last_name}`.includes(text));
          // After the first change, the list loads slowly, so that the test makes the next change before it arrives.
          if (calls.length > 0) await new Promise((resolve) => setTimeout(resolve, 1_000));
          return found;
        },
        overview: () => ({
          users: 2,
          unverified: 0,
          staff: 1,
          signups_7d: 0,
          errors_24h: 0,
          sends_queued: 0,
          sends_failed: 0,
          jobs_failing: 0,
          cron_last_tick: null,
        }),
        activity: () => ({ events: [] }),
        suspendComms(id: string, sms: boolean, voice: boolean) {
          calls.push([id, sms, voice]);
          users = users.map((row) =>
            row.id === id
              ? { ...row, sms_suspended: Number(sms), voice_suspended: Number(voice) }
              : row,
          );
        },
        deleteAccount(...args: unknown[]) {
          calls.push(args);
          users = users.slice(0, 1);
          return { ok: true, tenant_database: { outcome: "dropped" } };
        },
      },
    },
  });
}

test("only staff can see the admin console", async () => {
  const page = await open(0);
  await page.getByRole("heading", { name: "Settings" }).waitFor();
  expect(await page.getByRole("link", { name: "Admin" }).count()).toBe(0);
  expect(await page.getByRole("heading", { name: "Admin" }).count()).toBe(0);
});

test("staff finds an account, suspends one channel at a time, and deletes after two questions", async () => {
  const calls: unknown[][] = [];
  const page = await open(1, calls);
  const choose = async (email: string, action: string) => {
    await page.getByRole("button", { name: `More for ${email}` }).click();
    await page.getByRole("menuitem", { name: action }).click();
  };
  await page.getByText("no tick recorded yet").waitFor();
  await page.getByLabel("Search email or name").fill("Okafor");
  await expect.poll(() => page.getByText("ops@shop.test (you)").count()).toBe(0);

  await choose("maya@shop.test", "Suspend SMS");
  await page.getByText("SMS suspended for").waitFor();
  await choose("maya@shop.test", "Restore voice");
  await expect.poll(() => page.getByText("Voice suspended", { exact: true }).count()).toBe(0);
  expect(calls.splice(0)).toEqual([
    ["maya", true, true],
    ["maya", true, false],
  ]);

  await choose("maya@shop.test", "Delete account");
  await page.getByText("1 phone number will stay in their own Twilio account").waitFor();
  await page.getByRole("button", { name: "Continue…" }).click();
  await page.getByRole("button", { name: "Cancel" }).click();
  expect(calls).toEqual([]);
  await choose("maya@shop.test", "Delete account");
  await page.getByRole("button", { name: "Continue…" }).click();
  await page.getByRole("button", { name: "Delete account" }).click();
  await page.getByText("Nobody matches.").waitFor();
  expect(calls).toEqual([["maya", "maya@shop.test"]]);

  await page.getByLabel("Search email or name").fill("");
  await page.getByRole("button", { name: "More for ops@shop.test" }).click();
  const own = page.getByRole("menuitem", { name: "Delete account" });
  expect(await own.getAttribute("aria-disabled")).toBe("true");
});
