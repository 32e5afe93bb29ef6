import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { isNotifyKindOff, refreshNotifyPrefs } from "../account/notify-kinds.ts";
import { saveSessionToken } from "../account/session.ts";
import { getDb, initDb } from "../store/db.ts";
import { setSetting } from "../store/settings.ts";
import { registerSettingsHandlers } from "./settings.ts";
import { testDesktop } from "./testing.ts";

const folder = mkdtempSync(join(tmpdir(), "halvery-settings-"));
beforeAll(() => {
  initDb(folder);
});
afterAll(() => {
  getDb().close();
  rmSync(folder, { recursive: true });
});

test("settings are stored", async () => {
  const { api } = await testDesktop(registerSettingsHandlers);
  expect(await api.settings.get("theme")).toBeNull();
  await api.settings.set("theme", "dark");
  await api.settings.set("theme", "light");
  expect(await api.settings.get("theme")).toBe("light");
  expect(await api.settings.getAll()).toMatchObject({ theme: "light", seeded: "1" });
});

test.each([
  ["the address for replies", "email", "maya@home.test"],
  ["the choice to delete without a question", "confirm_deletes", "0"],
])("%s is stored for each user", async (_, key, value) => {
  const { api, service } = await testDesktop(registerSettingsHandlers);
  await api.settings.set(key, value);
  expect(await api.settings.getAll()).toMatchObject({ [key]: value });
  saveSessionToken((await service.signUp()).token);
  expect(await api.settings.get(key)).toBeNull();
  expect(await api.settings.getAll()).toMatchObject({ [key]: null });
});

test("the page can't read or write settings whose keys look like secrets", async () => {
  const { api } = await testDesktop(registerSettingsHandlers);
  const open = [
    "close_to_tray",
    "notifications_advance_min",
    "version_check_last_at",
    "reference_encoding",
  ];
  const closed = [
    "email_credentials",
    "twilio_auth_token_enc:u1",
    "My_PassWord",
    "stripe-api-key",
    "apikey",
    "last_session",
    "mail_enc",
    "",
  ];
  for (const key of [...open, ...closed]) setSetting(key, "kept");
  for (const key of open) expect(await api.settings.get(key)).toBe("kept");
  for (const key of closed) {
    await expect(api.settings.get(key)).rejects.toThrow("This setting is not available here.");
    await expect(api.settings.set(key, "")).rejects.toThrow("This setting cannot be changed here.");
  }
  const all = Object.keys(await api.settings.getAll());
  expect([...open, ...closed].filter((key) => all.includes(key))).toEqual(open);
});

test("switched-off kinds of notifications count only for their own account", async () => {
  const { api, service, client } = await testDesktop(registerSettingsHandlers);
  const invalid = ["texts", 1] as string[];
  await expect(api.settings.notifyKindsSet(invalid)).rejects.toThrow("off must be a list of kinds");
  expect(await api.settings.notifyKindsSet(["texts"])).toEqual(["texts"]);
  expect(await api.settings.notifyKindsGet()).toEqual(["texts"]);
  expect([isNotifyKindOff("texts"), isNotifyKindOff("emails")]).toEqual([true, false]);

  saveSessionToken((await service.signUp()).token);
  expect(isNotifyKindOff("texts")).toBe(false);
  saveSessionToken(client.token);
  await refreshNotifyPrefs();
  expect(isNotifyKindOff("texts")).toBe(true);
});

test("saving the appearance changes only the given values", async () => {
  const { api } = await testDesktop(registerSettingsHandlers);
  await api.appearance.save({ theme: "dark", accent: "teal" });
  await api.appearance.save({ theme: 3 as unknown as string, accent: "blue" });
  expect(await api.appearance.get()).toEqual({ appearance: { theme: "dark", accent: "blue" } });
  await expect(api.appearance.save({})).rejects.toThrow("Nothing to save.");
});
