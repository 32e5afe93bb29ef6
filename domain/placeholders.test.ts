/*
 * Checks how messages are filled in from a contact, especially around missing values, links and
 * text from strangers. `fillTemplateVariables` looks up each name, applies the fallback and then
 * closes the gaps that empty values leave among blanks and commas. `fillIfSafe` and
 * `protectBraces` matter when a text is filled in more than once, since a value or a stranger's
 * words could then act as a placeholder.
 */
import { expect, test } from "vitest";
import {
  fillIfSafe,
  fillTemplateVariables,
  parseFieldValues,
  protectBraces,
  type TemplateOptions,
  unprotectBraces,
} from "./placeholders.ts";

/**
 * Has no city, status or nickname, so those names stand for missing values below. The tests share
 * this object and must not change it.
 */
const maya = {
  first_name: "Maya",
  last_name: "Ortiz",
  company: "Fernhill Café",
  deal_value_cents: 128_450,
  custom_fields: { loan_amount: "5000", empty: null },
};

// The prefix "cf." must be in small letters, so "CF.loan_amount" finds nothing, although other
// names ignore case. "Oak Ltd." absorbs the full stop after its placeholder, but not the one in
// ".example", because a letter follows it.
test.each([
  ["Hi {{first_name|there}},", "Hi Maya,"],
  ["Hi {{ FIRST_NAME | there }}", "Hi Maya"],
  ["{{full_name}} of {{company_name}}", "Maya Ortiz of Fernhill Café"],
  ["{{deal_value}} {{my_name}}", "$1,284.50 Sam"],
  ["{{cf.loan_amount}}|{{CF.loan_amount}}|{{cf.empty|none}}", "5000||none"],
  ["{{contact.first_name}} {{contact.cf.loan_amount}} {{User.phone}}", "Maya 5000 555 0100"],
  ["{{nickname|friend}} {{nickname}}.", "friend."],
  ["Hi {{nickname}},\nthanks {{city}} {{status|}}! {{city}} {{my_name}}", "Hi,\nthanks!  Sam"],
  ["{{city}}, your table is ready. {{city}}, see you!", "Your table is ready. See you!"],
  ["{{city}},\n\nthanks, {{city}}!\nBye, {{city}}", "Thanks!\nBye"],
  ["<p>{{city}},</p><p>thanks</p>", "<p></p><p>Thanks</p>"],
  ["<p class=a>{{city}}, merci, {{city}} !</p>", "<p class=a>Merci !</p>"],
  ["{{city}},{{my_name}},{{city}},{{city}}", ",Sam,,"],
  ["{{constructor}}{{cf.constructor}}{{cf.toString|x}}", "x"],
  ["{{first name}} {{}} {{city|{a}}}", "{{first name}} {{}} {{city|{a}}}"],
  ["{{city|}}{{status| }}", ""],
  ["{{shop.name}}. {{shop.name}}.example", "Oak Ltd. Oak Ltd..example"],
])("%s becomes %s", (text, filled) => {
  // Keys in `more` must be in small letters, because names are lowered before the lookup:
  // "User.phone" finds "user.phone".
  expect(
    fillTemplateVariables(text, maya, {
      my_name: "Sam",
      more: { "user.phone": "555 0100", "shop.name": "Oak Ltd." },
    }),
  ).toBe(filled);
});

// The language is judged from the whole template, not from the value.
test.each([
  ["Votre police expire le {{cf.day}}.", "Votre police expire le 2027-03-20."],
  ["Bonjour, rendez-vous le {{cf.day}}", "Bonjour, rendez-vous le 2027-03-20"],
  ["Fotos vom {{cf.day}}", "Fotos vom 2027-03-20"],
  ["Liebe Grüße bis {{cf.day}}", "Liebe Grüße bis 2027-03-20"],
  ["Day: {{cf.day}}, Thunder Bay", "Day: Saturday, March 20, 2027, Thunder Bay"],
])("days get no English words in letters in other languages: %s", (text, filled) => {
  expect(fillTemplateVariables(text, { custom_fields: { day: "2027-03-20" } })).toBe(filled);
});

// A first name that is only a salutation counts as missing by itself, but is kept before a last
// name.
test.each([
  ["Mrs", "Burke", "Hi, Dear Mrs Burke"],
  ["M.", "Alain Roche", "Hi, Dear M. Alain Roche"],
  ["Ada", null, "Hi Ada, Dear Ada"],
])(
  "%s %s is greeted by the first name, and not by a salutation alone",
  (first_name, last_name, greeting) => {
    const text = "Hi {{first_name}}, Dear {{full_name}}";
    expect(fillTemplateVariables(text, { first_name, last_name })).toBe(greeting);
  },
);

test("a stored day is written in words, except in links, and nobody is greeted by their address", () => {
  // The code has the shape of a day, but March has no 99th, so it stays as stored.
  const contact = {
    first_name: "grace.cote",
    email: "grace.cote@x.example",
    custom_fields: { wedding: "2027-03-20", code: "2027-03-99" },
  };
  const text = "Hi {{first_name}}, your photos of {{cf.wedding}} ({{cf.code}})";
  const fill = (options: TemplateOptions) => fillTemplateVariables(text, contact, options);
  expect(fill({})).toBe("Hi, your photos of Saturday, March 20, 2027 (2027-03-99)");
  expect(fill({ country: "IE" })).toContain("Saturday 20 March 2027");
  // Data skips the check of the name as well as the wording of days.
  expect(fill({ isData: true })).toBe("Hi grace.cote, your photos of 2027-03-20 (2027-03-99)");
  // Inside the link, values are filled in as stored, and blanks become %20, even those of a
  // fallback. The blanks within an earlier placeholder don't end the address.
  const typed =
    "Dear {{full_name}}, see https://x.example/?for={{ first_name | you }}&day={{cf.wedding}}{{none| a b}}";
  expect(fillTemplateVariables(typed, contact)).toBe(
    "Dear, see https://x.example/?for=grace.cote&day=2027-03-20a%20b",
  );
});

test("braces in a name aren't filled in, and a name of spaces isn't missing", () => {
  const contact = { first_name: "{{cf.note}}", last_name: " ", custom_fields: { note: "private" } };
  expect(fillTemplateVariables("{{first_name}}{{last_name|x}}", contact)).toBe("{{cf.note}} ");
  // If it were filled in a second time, the email would contain the contact's private note.
  const stranger = { first_name: "{{cf.note}}", custom_fields: { note: "owes us" } };
  // The result would be "Hi {{cf.note}}", which still contains a placeholder, so the template
  // comes back instead.
  expect(fillIfSafe("Hi {{first_name}}", stranger)).toBe("Hi {{first_name}}");
  expect(fillIfSafe("Hi {{first_name|there}}", {})).toBe("Hi there");
});

test("unreadable field values are left out", () => {
  expect(parseFieldValues('{"a":1,"b":null}')).toEqual({ a: "1", b: null });
  // The text "null" is valid JSON without any entries, while "{" fails to parse. Both give an
  // empty object.
  expect(["", null, "{", "null"].map(parseFieldValues)).toEqual([{}, {}, {}, {}]);
});

test.each(["{{cf.loan_amount}}", "{{{first_name}}}", "{{{{city|x}}}}", "{{ first_name }} {{x"])(
  "a stranger's %s is never filled in, and arrives unchanged",
  (words) => {
    const held = protectBraces(words);
    // Maya has a loan amount and a first name, so a placeholder that still worked would change the
    // text.
    expect(fillTemplateVariables(held, maya)).toBe(held);
    expect(unprotectBraces(held)).toBe(words);
  },
);
