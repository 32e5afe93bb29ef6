import { expect, test } from "vitest";
import type { FollowupRuleBody, FrontdeskModePatch } from "../../domain/api/frontdesk.ts";
import { openPage } from "../testing/browser.ts";

const user = { id: "maya", email: "maya@example.test", onboarding_completed_at: "2026-01-05" };
const period = { calls: 0, total_cents: 0, avg_seconds: 0 };

test("a late reply doesn't overwrite the text typed into a rule, and the latest text is saved last", async () => {
  const rule = { id: "r1", outcome: "callback", action_body: "Call", delay_hours: 0 };
  const settings = {
    ...{ mode_now: "ilvy", override: null, ilvy_enabled: true, timezone: "UTC" },
    hours: { days: { 1: [["09:00", "12:00"]] } },
  };
  const patches: FrontdeskModePatch[] = [];
  const saved: string[] = [];
  let runningSaves = 0;
  const typedMore = Promise.withResolvers<void>();
  const page = await openPage("", {
    api: {
      auth: { getActiveSession: () => ({ user }) },
      settings: { getAll: () => ({}), get: () => null, set: () => {} },
      aiCalls: {
        active: () => ({ calls: [] }),
        list: () => ({ calls: [] }),
        stats: () => ({ today: period, week: period, month: period }),
      },
      frontdeskSettings: {
        get: () => settings,
        update(patch: FrontdeskModePatch) {
          patches.push(patch);
          return Object.assign(settings, patch);
        },
      },
      ilvy: {
        listFollowupRules: () => [rule],
        async upsertFollowupRule(body: FollowupRuleBody) {
          expect(++runningSaves).toBe(1);
          // The first reply comes late, with an older text.
          if (saved.length === 0) await typedMore.promise;
          saved.push(body.action_body);
          runningSaves--;
          return { ...rule, ...body };
        },
      },
    },
  });
  await page.getByText("Customize").waitFor();
  await page.evaluate("location.hash = '#/frontdesk'");
  await page.getByRole("button", { name: /Auto-followups/ }).click();
  const task = page.getByLabel("Task after “Callback requested”");
  await task.fill("Call them");
  await expect.poll(() => runningSaves).toBe(1);
  await task.pressSequentially(" back today");
  // Wait longer than the delay before a save.
  await page.waitForTimeout(700);
  typedMore.resolve();
  await expect.poll(() => saved.at(-1)).toBe("Call them back today");
  expect(saved[0]).toBe("Call them");
  expect(await task.inputValue()).toBe("Call them back today");

  await page.getByRole("button", { name: "Edit hours" }).click();
  await page.getByLabel("Mon, to").fill("09:00");
  expect(await page.getByRole("button", { name: "Save hours" }).isDisabled()).toBe(true);
  await page.getByLabel("Mon", { exact: true }).uncheck();
  await page.getByRole("button", { name: "Save hours" }).click();
  await page.getByText("None set: Frontdesk answers everything.").waitFor();
  expect(patches).toMatchObject([{ hours: null }]);
});
