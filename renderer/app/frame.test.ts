import { expect, test, vi } from "vitest";
import { isNavItemActive, navItems } from "../stores/nav-items.ts";
import { titleOf } from "../stores/pages.ts";
import { localAppearanceToPush, reconcileAppearance } from "./appearance-sync.ts";
import { accountInitials } from "./chrome/account-menu.tsx";
import "./pages.ts";
import { shortcutOf } from "./shortcuts.ts";
import { reconcileTimeZone } from "./time-zone.ts";

const keys = { ctrlKey: false, metaKey: false, altKey: false, shiftKey: false };

test.each([
  [{ key: "k", ctrlKey: true }, true, "palette"],
  [{ key: "K", ctrlKey: true, shiftKey: true }, false, null],
  // Caps Lock
  [{ key: "K", ctrlKey: true }, false, "palette"],
  [{ key: "/" }, false, "search"],
  [{ key: "/" }, true, null],
  [{ key: "f", metaKey: true }, true, "search"],
  [{ key: "a", ctrlKey: true }, true, null],
  [{ key: "a", ctrlKey: true }, false, "select-all"],
  [{ key: "\\", ctrlKey: true }, true, "theme"],
  // AltGr on a German keyboard
  [{ key: "\\", ctrlKey: true, altKey: true }, true, null],
])("%j, while typing: %s, means %s", (pressed, typing, shortcut) =>
  expect(shortcutOf({ ...keys, ...pressed }, typing)).toBe(shortcut),
);

test.each([
  ["billing", "/quotes/7", true],
  ["billing", "/billing", true],
  ["home", "/dashboard/x", false],
  ["contacts", "/contacts/7", true],
  ["contacts", "/contactsheet", false],
] as const)("the link %s is active at %s: %s", (key, path, active) =>
  expect(navItems().filter((item) => isNavItemActive(item, path) && item.key === key)).toHaveLength(
    active ? 1 : 0,
  ),
);

test("routes below a page have the title of the page", () => {
  const titles = ["/inbox", "/contacts/7", "/constructor"].map(titleOf);
  expect(titles).toEqual(["Email", "Contacts", undefined]);
});

test("initials come from the name, otherwise from the email address", () => {
  expect(["Maya van Okafor", "maya@okafor.test", " "].map(accountInitials)).toEqual([
    "MV",
    "MO",
    "?",
  ]);
});

const light = { theme: "light", accent: "brick" } as const;

test.each([
  ["the system's theme", { theme: "system", accent: "" }, {}, { theme: "dark" }, {}],
  [
    "no choice yet",
    { theme: "", accent: "" },
    { theme: "dark", accent: "blue" },
    {},
    { theme: "dark", accent: "blue" },
  ],
  ["an unknown accent", { theme: "light", accent: "gold" }, { accent: "blue" }, {}, {}],
  ["another accent", { theme: "sepia", accent: "teal" }, { theme: "dark" }, { accent: "teal" }, {}],
])("an account with %s", (_, account, here, apply, push) =>
  expect(reconcileAppearance(account, light, localAppearanceToPush(here), true)).toEqual({
    apply,
    push,
  }),
);

test("the default accent is never pushed to the account", () => {
  expect(localAppearanceToPush({ theme: "dark", accent: "brick" })).toEqual({ theme: "dark" });
});

test.each([
  ["an account without a time zone", { timezone: " " }, "Asia/Tokyo", "set"],
  ["an account with a time zone", { timezone: "Europe/Paris" }, "Asia/Tokyo", "kept"],
  ["a record without the field, so that it is loaded", {}, "Asia/Tokyo", "kept"],
  ["a computer without a time zone", {}, null, "no-device-zone"],
])("setting the time zone: %s", async (_, record, here, result) => {
  const patchMe = vi.fn();
  const getMe = async () => ({ timezone: "Europe/Paris" });
  expect(await reconcileTimeZone(record, { deviceTz: () => here, getMe, patchMe })).toBe(result);
  expect(patchMe.mock.calls).toEqual(result === "set" ? [[{ timezone: here }]] : []);
});
