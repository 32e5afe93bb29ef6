import { expect, test } from "vitest";
import type { CustomField } from "../../../bridge/contract/tags.ts";
import { parseViewFilter } from "../list/saved-views.ts";
import { conditionMatches, matcherFor } from "./match.ts";
import {
  describeCondition,
  type FilterEntity,
  type FilterOperator,
  type FilterValue,
  filterFieldsFor,
} from "./model.ts";

const size: CustomField = {
  id: "f1",
  entity: "contact",
  label: "Size",
  field_key: "size",
  field_type: "number",
  options: null,
  position: 1,
  created_at: "",
};

const paris = { id: "a", city: "Paris", province: null, postal_code: "75001", country: "France" };
const oslo = { id: "b", city: "Oslo", province: null, postal_code: "", country: "Norway" };

type Case = [
  record: object,
  fieldKey: string,
  operator: FilterOperator,
  value: FilterValue,
  matches: boolean,
  entity?: FilterEntity,
];

test.each<Case>([
  // Money is stored in cents and typed in dollars.
  [{ deal_value_cents: 150_000 }, "deal_value_cents", "eq", 1500, true],
  [{ deal_value_cents: 150_000 }, "deal_value_cents", "gt", "1500", false],
  [{}, "deal_value_cents", "lt", 5, false],
  [{}, "deal_value_cents", "ne", 5, true],
  [{ deal_value_cents: 1 }, "deal_value_cents", "ne", "many", false],
  // Phones are compared by their digits.
  [{ phone: "+1 (416) 555-0147" }, "phone", "eq", "4165550147", true],
  [{ phone: "+14165550147" }, "phone", "eq", "5550147", false],
  [{ phone: "+14165550147" }, "phone", "contains", "555-01", true],
  [{ phone: "+14165550147" }, "phone", "contains", "home", false],
  [{ phone: "+14165550147" }, "phone", "not_contains", "home", true],
  [{ company_name: "ACME" }, "company_name", "eq", "acme", true],
  [{ company_name: "Acme Ltd" }, "company_name", "contains", "acme ", true],
  [{ company_name: "  " }, "company_name", "empty", "", true],
  [{ status: { name: "Lead" } }, "status_name", "eq", "lead", true],
  [{ status: null }, "status_name", "empty", "", true],
  // Tag names are case-sensitive.
  [{ tags: [{ name: "lead" }] }, "tags", "in", ["Lead"], false],
  [{ tags: [{ name: "Lead" }] }, "tags", "in", ["Hot", "Lead"], true],
  [{}, "tags", "not_in", ["Lead"], true],
  [{ is_won: 0 }, "is_won", "eq", false, true, "deal"],
  [{ is_won: 1 }, "is_won", "eq", false, false, "deal"],
  // "Equals" needs one matching address, "not equals" needs none.
  [{ addresses_json: JSON.stringify([oslo, paris]) }, "address_city", "eq", "paris", true],
  [{ addresses_json: JSON.stringify([oslo, paris]) }, "address_city", "ne", "paris", false],
  [{ addresses: [oslo] }, "address_postal", "empty", "", true],
  [{ addresses_json: "[" }, "address_has_any", "eq", false, true],
  [{ addresses: [oslo] }, "address_has_any", "eq", true, true],
  // Custom fields come as JSON text or as an object.
  [{ custom_field_values: '{"size":"12"}' }, "custom__size", "gt", 5, true],
  [{ custom_field_values: { size: "12" } }, "custom__size", "gt", 50, false],
  [{ custom_field_values: "{}" }, "custom__size", "not_empty", "", false],
])("%j: %s %s %j is %s", (record, fieldKey, operator, value, matches, entity = "contact") => {
  const field = filterFieldsFor(entity, [size]).find(({ key }) => key === fieldKey);
  if (!field) throw new Error(`There is no field ${fieldKey}.`);
  expect(conditionMatches(record, { id: "c", fieldKey, operator, value }, field)).toBe(matches);
});

test("incomplete conditions and those on deleted fields are ignored", () => {
  const fields = filterFieldsFor("contact", []);
  const city = { id: "1", fieldKey: "city", operator: "eq", value: "Oslo" } as const;
  const filter = {
    conditions: [
      city,
      { ...city, id: "2", fieldKey: "custom__gone" },
      { ...city, id: "3", fieldKey: "email", value: "" },
    ],
  };
  expect(matcherFor(filter, fields)({ city: "Oslo" })).toBe(true);
  expect(matcherFor(filter, fields)({ city: "Rome" })).toBe(false);
  expect(matcherFor({}, fields)({ city: "Rome" })).toBe(true);
  const view = { filter_json: JSON.stringify(filter), problem: "The field “No mail” was deleted." };
  expect(matcherFor(parseViewFilter(view), fields)({ city: "Oslo" })).toBe(false);
});

test.each([
  ["deal_value_cents", "gt", 500, "Deal value ($) greater than", "500"],
  ["tags", "in", ["Lead", "Hot"], "Tags is one of", "Lead, Hot"],
  ["first_name", "contains", "", "First name contains", "?"],
  ["address_has_any", "eq", false, "Has any address equals", "no"],
  ["email", "empty", "", "Email is empty", undefined],
  ["custom__gone", "eq", "x", "custom__gone equals", "x"],
] as const)("the chip of %s %s %j", (fieldKey, operator, value, text, shown) => {
  const field = filterFieldsFor("contact", []).find(({ key }) => key === fieldKey);
  const condition = { id: "c", fieldKey, operator, value: value as FilterValue };
  expect(describeCondition(condition, field)).toEqual({ text, value: shown });
});
