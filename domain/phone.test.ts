/*
 * Pins down how typed phone numbers become stored E.164 text and how they are shown again. The
 * first table runs a round trip: `readPhone` gives the stored form, `formatPhone` shows it, and
 * reading that display in the same country must give the stored form back. Text with an extension
 * or a word takes another path, where `readPhone` refuses it and `numberOfExtension` returns the
 * bare number.
 */
import { getCountries, getExampleNumber } from "libphonenumber-js/min";
import examples from "libphonenumber-js/mobile/examples";
import { expect, test } from "vitest";
import { formatPhone, numberOfExtension, readPhone, searchedDigits, smsPhoneOf } from "./phone.ts";

// An empty stored form means refused. In CA, 7700900123 has ten digits, but its exchange would
// begin with 0. In DE, 492216123456 is 49 and ten more digits, so it gets its plus back, while
// 4917123456 has only eight after the 49 and is read as a national number.
test.each([
  ["CA", "(905) 555-0172", "+19055550172", "(905) 555-0172"],
  ["US", "1 905.555.0172", "+19055550172", "(905) 555-0172"],
  ["CA", "+44 20 7946 0958", "+442079460958", "+44 20 7946 0958"],
  ["CA", "0044 20 7946 0958", "+442079460958", "+44 20 7946 0958"],
  ["CA", "555-0172", "", ""],
  ["CA", "030 1234567", "", ""],
  ["CA", "7700900123", "", ""],
  ["CA", "905-555-0172 ext. 5", "", ""],
  ["CA", "call Anna", "", ""],
  ["DE", "030 123456", "+4930123456", "+49 30 123456"],
  ["DE", "0171 2345678", "+491712345678", "+49 171 2345678"],
  ["DE", "+1 (905) 555-0172", "+19055550172", "+1 905 555 0172"],
  ["DE", "0171", "", ""],
  // A landline whose 0 a spreadsheet has dropped.
  ["DE", "4917123456", "+494917123456", "+49 491 7123456"],
  // A spreadsheet has dropped the plus.
  ["DE", "492216123456", "+492216123456", "+49 221 6123456"],
  ["ID", "62213456789", "+62213456789", "+62 21 3456789"],
  ["MX", "+52 1 55 1234 5678", "+525512345678", "+52 55 1234 5678"],
  ["MX", "1 415 555 0100", "", ""],
  ["IN", "98765 43210", "+919876543210", "+91 98765 43210"],
  ["NP", "984-1234567", "+9779841234567", "+977 984 1234567"],
  ["JP", "０９０－１２３４－５６７８", "+819012345678", "+81 90 1234 5678"],
] as const)("in %s, %j is stored as %j and shown as %j", (country, typed, stored, shown) => {
  expect(readPhone(typed, country)).toBe(stored);
  expect(formatPhone(stored, country)).toBe(shown);
  expect(readPhone(shown, country)).toBe(stored);
});

test("the mobile numbers of every country are read as written there, from abroad and without the plus", () => {
  const misread = getCountries().flatMap((country) => {
    const mobile = getExampleNumber(country, examples);
    // A country without an example counts as misread, so that none is skipped unnoticed.
    if (!mobile) return [country];
    const { number, nationalNumber } = mobile;
    // For +491712345678 these would be the number itself, 491712345678, 1712345678 and 0171
    // 2345678.
    return [number, number.slice(1), nationalNumber, mobile.formatNational()]
      .filter((typed) => readPhone(typed, country) !== number)
      .map((typed) => `${country} ${typed}`);
  });
  expect(misread).toEqual([]);
});

// In 1-800-555-CARS, only 1-800-555 is left beside the letters, which is too short to be a number.
test.each([
  ["CA", "514 555 0147 ext 12", "+15145550147"],
  ["CA", "416-555-0101 (cell)", "+14165550101"],
  ["CA", "Cell: (416) 555-0101", "+14165550101"],
  ["DE", "030 555 66 77 (Büro)", "+49305556677"],
  ["MX", "+52 1 55 1234 5678 ext 4", "+525512345678"],
  ["CA", "514 555 0147", ""],
  ["CA", "call Anna", ""],
  ["CA", "1-800-555-CARS", ""],
] as const)("in %s, the number beside the words of %j is %j", (country, typed, number) => {
  expect(numberOfExtension(typed, country)).toBe(number);
  // Reading such a text directly must fail, or its extension would be lost silently. Rows without
  // a result are left out, because plain 514 555 0147 is readable.
  if (number) expect(readPhone(typed, country)).toBe("");
});

test("a stored number is found by typing it as people dial it", () => {
  // The zero is dropped from 0171 2345678 because it has more than six digits. The shorter 34567
  // is searched as typed.
  for (const typed of ["0171 2345678", "+49 171 2345678", "345 67"]) {
    expect("+491712345678").toContain(searchedDigits(typed));
  }
});

test("text that isn't a stored number stays unchanged", () => {
  expect(formatPhone("905-555-0172 ext. 5")).toBe("905-555-0172 ext. 5");
  // This has a plus, but too few digits to be possible.
  expect(formatPhone("+1905")).toBe("+1905");
  expect(formatPhone(null)).toBe("");
});

// An empty text counts as missing, just like null, so the other number is used even if the
// preferred one is named.
test.each([
  [{ phone: "1", phone_secondary: "2", primary_phone: "phone_secondary" }, "2"],
  [{ phone: "1", phone_secondary: "", primary_phone: "phone_secondary" }, "1"],
  [{ phone: null, phone_secondary: "2", primary_phone: "phone" }, "2"],
  [{ phone: "", phone_secondary: null }, null],
])("texts to %j go to %j", (contact, number) => expect(smsPhoneOf(contact)).toBe(number));
