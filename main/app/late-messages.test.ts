import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { insert } from "../../service/core/store/account.ts";
import type { Shell } from "../../shell/shell.ts";
import { testDesktop } from "../ipc/testing.ts";
import { getDb, initDb } from "../store/db.ts";
import { notifyLateMessages } from "./late-messages.ts";

test("scheduled messages that weren't sent cause a notification, and another one when there are more", async () => {
  const folder = mkdtempSync(join(tmpdir(), "halvery-late-"));
  initDb(folder);
  onTestFinished(() => {
    getDb().close();
    rmSync(folder, { recursive: true });
  });
  const { client } = await testDesktop();
  const show = vi.fn();
  const shell = { notifications: { supported: true, show } } as Partial<Shell> as Shell;
  const late = { direction: "outbound", folder: "outbox-failed", problem_code: "TOO_LATE" };
  const body = expect.stringContaining("sent in time");
  await notifyLateMessages(shell);
  expect(show).not.toHaveBeenCalled();
  for (const times of [1, 2]) {
    client.account.write((tx) => insert(tx, "email_messages", late));
    await notifyLateMessages(shell);
    await notifyLateMessages(shell);
    expect(show).toHaveBeenCalledTimes(times);
  }
  const mailbox = { email_address: "shop@shop.test", send_error: "Wrong password" };
  client.account.write((tx) => insert(tx, "email_accounts", mailbox));
  await notifyLateMessages(shell);
  await notifyLateMessages(shell);
  expect(show).toHaveBeenCalledTimes(3);
  expect(show).toHaveBeenLastCalledWith(expect.objectContaining({ title: "Emails wait" }));
  const campaign = { name: "News", channel: "email", status: "paused", problem_code: "TOO_LATE" };
  client.account.write((tx) => insert(tx, "campaigns", campaign));
  await notifyLateMessages(shell);
  expect(show).toHaveBeenCalledTimes(4);
  expect(show).toHaveBeenLastCalledWith(expect.objectContaining({ body }));
});
