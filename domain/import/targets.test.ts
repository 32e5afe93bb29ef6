/*
 * Checks how the header of a contact file leads to an import target, and how the resolved columns
 * then decide what is read from a row. The table runs each header against one shared list of
 * custom fields, while the test after it uses the built-in targets alone. The last test follows a
 * name from its header through the column map to the stored first name.
 */
import { expect, test } from "vitest";
import { mapImportRow } from "./contacts.ts";
import { guessImportTarget, IMPORT_TARGETS, resolveColumnMap } from "./targets.ts";

/**
 * "Source" wins over the built-in target of that name, but a name with a hyphen is tried last, so
 * "E-mail" stays "Email" and "Lead-Score" still reaches `cf:score`.
 */
const custom = [
  { value: "cf:source", name: "Source" },
  { value: "cf:score", name: "Lead-Score" },
  { value: "cf:gate_code", name: "Code" },
  { value: "cf:vat", name: "USt-IdNr." },
  { value: "cf:mail", name: "E-Mail" },
  { value: "cf:contrat", name: "Contrat d’entretien" },
];

// "Town/City" is guessed because both parts mean "City", whereas the parts of "PLZ/Ort" differ and
// the column is skipped.
test.each([
  ["First_Name", "First name"],
  ["  FIRST-NAME ", "First name"],
  ["Zip-Code", "Postal code"],
  ["E-mail", "Email"],
  ["State/Province", "Province"],
  ["Office", "Phone 2"],
  ["E-mail 1 - Value", "Email"],
  ["E-mail 1 - Label", "Skip column"],
  ["E-mail 2 - Value", "Notes"],
  ["Address 2 - Formatted", "Notes"],
  ["Other Street", "Notes"],
  ["Unsubscribed from all email", "Opted out"],
  ["Do Not Call", "Opted out"],
  ["Fax Opt Out", "Skip column"],
  ["source", "cf:source"],
  ["CF:Score", "cf:score"],
  ["cf:gate_code", "cf:gate_code"],
  ["Contrat d'entretien", "cf:contrat"],
  ["N° de tél.", "Phone"],
  ["Désabonné(e)", "Opted out"],
  ["Ne pas contacter", "Opted out"],
  ["Statut", "Status"],
  ["Nom de l’entreprise", "Company"],
  ["Lead-Score", "cf:score"],
  ["USt-IdNr.", "cf:vat"],
  ["Handy-Nr.", "Phone"],
  ["Rufnummer Mobil", "Phone"],
  ["Adresse 1 (facturation)", "Address"],
  ["Adresregel 1", "Address"],
  ["address_city", "City"],
  ["Straße/Nr.", "Address"],
  ["Adresse de facturation 1", "Address"],
  ["Town/City", "City"],
  ["Zip Code (address_zip)", "Postal code"],
  ["Eircode", "Postal code"],
  ["PLZ/Ort", "Skip column"],
  ["Co./Last Name", "Last name"],
  ["LANDLINE_NUMBER", "Phone 2"],
  ["Telefon komórkowy", "Phone"],
  ["Denomination", "Skip column"],
  ["Phone #", "Skip column"],
  ["_email", "Skip column"],
  ["constructor", "Skip column"],
  ["", "Skip column"],
])("the header %j is guessed as %j", (header, target) => {
  expect(guessImportTarget(header, custom)).toBe(target);
});

test("every target is guessed from its own name", () => {
  const guessed = IMPORT_TARGETS.map((target) => guessImportTarget(target));
  // "Skip column" passes because no guess matches it and the fallback returns the same text.
  expect(guessed).toEqual([...IMPORT_TARGETS]);
});

test("a full name is read in the order that its header says", () => {
  const [first, last] = ["Nom complet", "Nom et prénom"] as const;
  // Both columns are mapped to "Name" by position, so only their headers can tell the order of the
  // words.
  const columns = resolveColumnMap([first, last], { 0: "Name", 1: "Name" });
  const nameIn = (cells: string[]) => mapImportRow(cells, columns).get("first_name");
  expect([
    guessImportTarget(last),
    nameIn(["Marta Duval", ""]),
    nameIn(["", "DUVAL Marta"]),
  ]).toEqual(["Name", "Marta", "Marta"]);
});
