import { expect, test, vi } from "vitest";
import { useAppStore } from "./app.ts";

test("the sidebar stays the same while the account can't be reached", async () => {
  const email = { isConfigured: vi.fn(async () => true), unreadCount: vi.fn(async () => 3) };
  const tasks = { overdueCount: vi.fn(async () => 1) };
  vi.stubGlobal("window", { api: { email, tasks } });
  await useAppStore.getState().refreshBadges();
  for (const question of [email.isConfigured, email.unreadCount, tasks.overdueCount]) {
    question.mockRejectedValue(new Error("No connection."));
  }
  await useAppStore.getState().refreshBadges();
  expect(useAppStore.getState()).toMatchObject({
    emailConfigured: true,
    emailUnreadCount: 3,
    taskOverdue: true,
  });
});
