import { expect, test } from "vitest";
import { buildEntityImportRows, type Entity, guessEntityColumns } from "./columns.ts";

test.each<[Entity, string, string]>([
  ["deals", "Name, E-mail ,Amount,Stage", "title,contact_email,value,stage"],
  ["deals", "Expected close,dealname,VALUE_CENTS", "close_date,title,value_cents"],
  ["deals", "Deal Stage,Associated Contact,Account Name", "stage,contact_email,company"],
  [
    "deals",
    "Deal - Title,Deal - Organization,Deal - Expected close date",
    "title,company,close_date",
  ],
  ["companies", "Address,Address-Line 1,Zip", "street,,postal_code"],
  ["companies", "State,Province", "state,province"],
  ["companies", "Province,Company,Name", "state,name,"],
  ["companies", "Firma,PLZ,Ort,Straße", "name,postal_code,city,street"],
  ["deals", "Titel,Montant,Société,Phase", "title,value,company,stage"],
  ["deals", "Client,Affaire,Montant,Statut", "contact,title,value,stage"],
  ["deals", "Contact,Customer,Deal name", "contact,,title"],
  ["deals", "Customer name,Customer email,Project", "contact,contact_email,title"],
  ["deals", "Nom,Client", "title,contact"],
  ["deals", "Kunde,Betrag", "title,value"],
  ["deals", "Client,Montant", "title,value"],
  ["deals", "Quote,Customer,Total,Due", ",title,value,close_date"],
  ["deals", "Kunde,Bruttobetrag,Nettobetrag", "title,,value"],
  ["deals", "Objet,Montant TTC,Montant HT", "title,,value"],
  ["deals", "Title,Total,Betrag", "title,,value"],
  ["deals", "Title,Total hours,Total tax,Grand Total ($)", "title,,,value"],
  ["deals", "Title,Total incl. VAT,Total excl. VAT", "title,,value"],
  ["companies", "Nom,Société,Ville", ",name,city"],
  ["companies", "Raison sociale,Site web,Secteur d’activité", "name,website,industry"],
  ["companies", "Homepage,Website,Sector,Industry", ",website,,industry"],
  // "Site" usually means a place, not a website.
  ["companies", "Name,Site", "name,"],
  ["companies", "constructor,company names,", ",,"],
  ["companies", "name,cf:gate_code", "name,cf.gate_code"],
])("in a file of %s, the headers %j are mapped to %j", (entity, headers, keys) => {
  expect(guessEntityColumns(entity, headers.split(",")).join()).toBe(keys);
});

test("rows contain only cells with text", () => {
  const rows = [["Acme ", "vip; lead|north", "4", "beyond"], ["Bolt", "N/A", "-"], ["Solo"]];
  expect(buildEntityImportRows(rows, ["name", "tags", "cf.seats"])).toEqual([
    { name: "Acme", tags: ["vip", "lead", "north"], custom_fields: { seats: "4" } },
    { name: "Bolt", custom_fields: { seats: "-" } },
    { name: "Solo" },
  ]);
});
