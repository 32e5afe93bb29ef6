import { expect, test } from "vitest";
import type { LeadFormField } from "./api/campaigns/forms.ts";
import { formFieldKey, formLook, parseFormText, withUniqueKeys } from "./lead-forms.ts";

test("each field gets a unique key, and keeps the one it has", () => {
  const field = (label: string, key = "", type: LeadFormField["type"] = "text") => ({
    key,
    label,
    type,
  });
  const fields = [
    field("UTM Source!", "", "hidden"),
    field("", "", "hidden"),
    field("Your name"),
    field("Your name"),
    field("Имя"),
    field("Anything", "your_name"),
    field("Copied", "your_name"),
  ];
  expect(withUniqueKeys(fields).map(({ key }) => key)).toEqual([
    "utm_source",
    "utm_source_2",
    "your_name_2",
    "your_name_3",
    "text",
    "your_name",
    "copied",
  ]);
  expect(formFieldKey(field("A".repeat(50)))).toBe("a".repeat(40));
});

test("plain text can contain bold words, bullets and links", () => {
  expect(parseFormText("We **really** care.\n- See https://shop.example/a.")).toEqual([
    {
      isBullet: false,
      parts: [{ text: "We " }, { text: "really", isBold: true }, { text: " care." }],
    },
    {
      isBullet: true,
      parts: [{ text: "See " }, { text: "https://shop.example/a", isLink: true }, { text: "." }],
    },
  ]);
});

test("an invalid colour is replaced by the default", () => {
  expect(formLook({ button_color: "red;}", background_color: "#FFFFFF" })).toMatchObject({
    button: "#B91C1C",
    onButton: "#FFFFFF",
    background: "#FFFFFF",
  });
});
