import { expect, test } from "vitest";
import type { CampaignBody } from "../../../domain/api/campaigns/campaigns.ts";
import type { Change } from "../../../domain/changes.ts";
import { testDesktop } from "../../../main/ipc/testing.ts";
import { openPage } from "../../testing/browser.ts";

test("text that is typed while the service is slow or unreachable is neither lost nor shown as saved", async () => {
  const { api } = await testDesktop();
  const { campaign } = await api.campaigns.create({ name: "News", channel: "sms" });
  const stored = async () => (await api.campaigns.get(campaign.id)).campaign;
  let updates = 0;
  const { promise: firstArrives, resolve: letFirstArrive } = Promise.withResolvers<void>();
  let isAway = false;
  let isCounting = false;
  const user = { id: "maya", email: "maya@shop.test", onboarding_completed_at: "2026-01-05" };
  const page = await openPage("", {
    api: {
      auth: { getActiveSession: () => ({ user }) },
      settings: { getAll: () => ({}), get: () => null, set: () => {} },
      tags: api.tags,
      contactStatuses: api.deals.contactStatuses,
      campaigns: {
        ...api.campaigns,
        async update(id: string, changes: Change<CampaignBody>) {
          if (++updates === 1) await firstArrives;
          if (isAway) throw new Error("The service is away.");
          return api.campaigns.update(id, changes);
        },
        previewAudience: (...audience: Parameters<typeof api.campaigns.previewAudience>) =>
          isCounting ? new Promise(() => {}) : api.campaigns.previewAudience(...audience),
      },
    } as never,
  });
  await page.getByRole("navigation", { name: "Places" }).getByRole("link").first().waitFor();
  await page.evaluate(`location.hash = "#/campaigns/${campaign.id}"`);
  const text = page.getByLabel("SMS content");
  const waitForText = (words: string) => page.getByText(words, { exact: true }).waitFor();

  await text.fill("One");
  await expect.poll(() => updates).toBe(1);
  await text.pressSequentially(" two");
  await page.getByRole("button", { name: "Change audience" }).click();
  await page.getByRole("button", { name: "Save audience" }).click();
  letFirstArrive();
  await page.getByText("All contacts", { exact: true }).first().waitFor();
  expect(await text.inputValue()).toBe("One two");
  await waitForText("Saved");
  expect(await stored()).toMatchObject({
    content: { body: "One two" },
    audience_filter: { all: [{ type: "all_contacts" }] },
  });

  // The page stayed open while the user worked on another computer.
  await api.campaigns.update(campaign.id, { content: { body: "From home" }, before: {} });
  await page.evaluate(`
    const later = Date.now() + 60_000;
    window.dispatchEvent(new Event("blur"));
    Date.now = () => later;
    window.dispatchEvent(new Event("focus"));
  `);
  await expect.poll(() => text.inputValue()).toBe("From home");

  // A colleague edits the campaign at the same time.
  const together = { name: "Spring", content: { body: "From Ben" }, before: {} };
  await api.campaigns.update(campaign.id, together);
  await text.fill("From Ada");
  await page.getByRole("button", { name: "Take theirs" }).click();
  await expect.poll(() => text.inputValue()).toBe("From Ben");
  await text.fill("From both");
  await waitForText("Saved");
  expect(await stored()).toMatchObject({ name: "Spring", content: { body: "From both" } });
  await api.campaigns.update(campaign.id, together);
  await text.fill("From Ada");
  await page.getByRole("button", { name: "Keep yours" }).click();
  await expect.poll(async () => (await stored()).content.body).toBe("From Ada");
  await api.campaigns.update(campaign.id, together);
  await text.fill("From both");
  const choice = page.getByRole("button", { name: "Keep yours" });
  await choice.waitFor();
  await text.fill("From Ben");
  await choice.waitFor({ state: "detached" });

  isCounting = true;
  await page.getByRole("button", { name: "Send now" }).click();
  await page.getByText("Everybody in the audience gets it now.").waitFor();
  await page.getByRole("dialog").getByRole("button", { name: "Cancel" }).click();

  isAway = true;
  await text.fill("Three");
  await waitForText("Not saved");
  expect(await page.getByRole("button", { name: "Send now" }).isDisabled()).toBe(true);
  isAway = false;
  await text.pressSequentially("!");
  // Leaving the page right after typing loses nothing.
  await page.getByRole("link", { name: "Back to campaigns" }).click();
  await page.getByRole("heading", { name: "Campaigns" }).waitFor();
  await expect.poll(async () => (await stored()).content.body).toBe("Three!");
});

test("a paused series can be resumed after a workflow has added people to it", async () => {
  const { api } = await testDesktop();
  const resumed: string[] = [];
  let people: string[] = [];
  const fields = { name: "Welcome", channel: "sms", enrolment_mode: "ongoing" } as const;
  const { campaign } = await api.campaigns.create(fields);
  const page = await openPage("", {
    api: {
      auth: { getActiveSession: () => ({ user: { id: "maya", email: "maya@shop.test" } }) },
      campaigns: {
        ...api.campaigns,
        get: () => {
          const audience_filter = { all: [], any: [], include_contacts: people };
          return { campaign: { ...campaign, status: "paused", audience_filter } };
        },
        resume: (id: string) => {
          resumed.push(id);
          return { status: "sending" };
        },
      },
    } as never,
  });
  await page.evaluate(`location.hash = "#/campaigns/${campaign.id}"`);
  const resume = page.getByRole("button", { name: "Resume" });
  await resume.waitFor();
  people = ["ada"];
  await resume.click();
  await page.getByText("Resumed sending.").waitFor();
  expect(resumed).toEqual([campaign.id]);
});
