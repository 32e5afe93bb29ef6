import { expect, test } from "vitest";
import { formatPhone, hasExtension, normalizePhone, smsPhoneOf } from "./phone.ts";

test.each([
  ["(905) 555-0172", "+19055550172", "(905) 555-0172"],
  ["1 905.555.0172", "+19055550172", "(905) 555-0172"],
  ["+44 20 7946 0958", "+442079460958", "+44 20 7946 0958"],
  ["555-0172", "", ""],
  ["030 1234567", "", ""],
  ["7700900123", "", ""],
  ["905-555-0172 ext. 5", "", ""],
  ["call Anna", "", ""],
])("%j is stored as %j and shown as %j", (typed, stored, shown) => {
  expect(normalizePhone(typed)).toBe(stored);
  expect(formatPhone(stored)).toBe(shown);
  expect(normalizePhone(shown)).toBe(stored);
});

test("an extension is told from a number that can't be read", () => {
  const typed = ["514 555 0147 ext 12", "514 555 0147", "call Anna"];
  expect(typed.map(hasExtension)).toEqual([true, false, false]);
});

test("text that isn't a stored number shows as it is", () => {
  expect(formatPhone("905-555-0172 ext. 5")).toBe("905-555-0172 ext. 5");
  expect(formatPhone("+1905")).toBe("+1905");
  expect(formatPhone(null)).toBe("");
});

test.each([
  [{ phone: "1", phone_secondary: "2", primary_phone: "phone_secondary" }, "2"],
  [{ phone: "1", phone_secondary: "", primary_phone: "phone_secondary" }, "1"],
  [{ phone: null, phone_secondary: "2", primary_phone: "phone" }, "2"],
  [{ phone: "", phone_secondary: null }, null],
])("texts to %j go to %j", (contact, number) => expect(smsPhoneOf(contact)).toBe(number));
