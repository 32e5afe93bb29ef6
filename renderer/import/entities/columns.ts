/** Maps the columns of company and deal files to fields, and builds the rows to send. */
import type { ImportCompanyRow, ImportDealRow } from "../../../domain/api/import.ts";
import { COMPANY_FIELDS } from "../../../domain/fields/companies.ts";
import { DEAL_FIELDS } from "../../../domain/fields/deals.ts";
import {
  type FileField,
  type FileKey,
  type FileTable,
  fileKeys,
} from "../../../domain/fields/table.ts";
import { readCell, splitTagCell } from "../../../domain/import/contacts.ts";
import { type ForeignKey, foreignKeyOf } from "../../../domain/import/foreign-headers.ts";
import { plainHeader } from "../../../domain/import/targets.ts";
import { foldText, wordSet } from "../../../domain/text.ts";

export type Entity = "companies" | "deals";
export type ImportRow = ImportCompanyRow & ImportDealRow;

export interface ImportColumn {
  /** Empty for a column that isn't imported; `cf.` and the field's key for a custom field. */
  key: string;
  label: string;
  /** Headers that are mapped to this column. A middle dot matches a space, an underscore, a hyphen or nothing. */
  headers?: string;
}

const TAGS: ImportColumn = {
  key: "tags",
  label: "Tags (comma-separated)",
  headers: "tag, tags, label, labels",
};

export const ENTITY_IMPORT_COLUMNS: Record<Entity, ImportColumn[]> = {
  companies: columnsOf(COMPANY_FIELDS, "country", [
    {
      key: "street",
      label: "Street address",
      headers: "street, address, street·address, address·1, address·line·1",
    },
    {
      key: "street_2",
      label: "Street address, line 2",
      headers:
        "address·2, address·line·2, street·2, street·address·2, suite, unit, house·number, hausnummer, huisnummer, adresszusatz",
    },
    { key: "city_2", label: "City of a second address", headers: "city·2" },
    {
      key: "province_2",
      label: "Province / state of a second address",
      headers: "province·2, state·2",
    },
    {
      key: "postal_code_2",
      label: "Postal / ZIP code of a second address",
      headers: "postal·code·2, zip·2, zip·code·2, postcode·2",
    },
    { key: "address_city", label: "Address city", headers: "address·city" },
    {
      key: "province",
      label: "Address province / state",
      headers: "province, address·province, address·state",
    },
    {
      key: "postal_code",
      label: "Postal / ZIP code",
      headers: "postal·code, post·code, zip, zip·code, eircode",
    },
    { key: "address_country", label: "Address country", headers: "address·country" },
    TAGS,
  ]),
  deals: columnsOf(DEAL_FIELDS, "title", [
    { key: "value", label: "Value", headers: "value, amount, deal·value, price, revenue" },
    { key: "value_cents", label: "Value in cents", headers: "value·cents" },
    { key: "stage", label: "Stage", headers: "stage, status, pipeline·stage, deal·stage" },
    {
      key: "contact_email",
      label: "Contact email",
      headers:
        "email, e-mail, contact·email, contact·e-mail, client·email, client·e-mail, customer·email, customer·e-mail, associated·contact",
    },
    {
      key: "contact",
      label: "Contact name",
      headers:
        "contact, contact·name, contact·person, person, client, client·name, customer, customer·name, kunde, kundenname, ansprechpartner, nom·du·client, nom·client, cliente, nombre·del·cliente, nome·cliente, nome·do·cliente, klant, klantnaam",
    },
    {
      key: "company",
      label: "Company",
      headers: "company, company·name, organization, account, account·name, associated·company",
    },
    TAGS,
  ]),
};

/** Lists the fields of a record. The other columns that a file may have follow after the field `previous`. */
function columnsOf<T extends FileTable>(
  table: T,
  previous: FileKey<T>,
  others: ImportColumn[],
): ImportColumn[] {
  return fileKeys(table).flatMap((key) => {
    const { title, headers } = table[key] as FileField;
    const own = { key, label: title, headers: headers ?? undefined };
    return key === previous ? [own, ...others] : [own];
  });
}

/** The columns for headers in other languages. */
const FOREIGN: Record<Entity, Partial<Record<ForeignKey, string>>> = {
  companies: {
    name: "name",
    company: "name",
    industry: "industry",
    website: "website",
    city: "city",
    addr_street: "street",
    addr_province: "state",
    addr_postal: "postal_code",
    addr_country: "country",
    notes: "notes",
    tag: "tags",
  },
  deals: {
    name: "title",
    title: "title",
    position: "title",
    stage: "stage",
    status: "stage",
    value: "value",
    email: "contact_email",
    company: "company",
    close_date: "close_date",
    notes: "notes",
    tag: "tags",
  },
};

const TOTAL = wordSet(
  "total totale totaal gesamt gesamtbetrag gesamtsumme summe betrag amount montant nettobetrag bruttobetrag netto brutto",
);
const BEFORE_TAX = wordSet("net netto nettobetrag ht excl excluding exkl");
const WITH_TAX = wordSet("gross brutto bruttobetrag ttc incl including inkl");
const BESIDE_TOTAL = BEFORE_TAX.union(WITH_TAX).union(
  wordSet("grand quote estimate eur usd gbp cad aud nzd chf"),
);
const TAX = wordSet("tax gst vat btw mwst ust");

/**
 * Finds the total in a list of quotes, best before taxes. Returns -1 if there is none. All words have to be known, so
 * neither "Total hours" nor "Total tax" counts.
 */
function findTotal(headers: readonly string[]): number {
  const ranks = headers.map((header) => {
    const words = new Set(foldText(header).match(/\p{L}+/gu));
    const has = (some: Set<string>) => !words.isDisjointFrom(some);
    const isAboutTax = has(BEFORE_TAX) || has(WITH_TAX);
    const known = isAboutTax ? BESIDE_TOTAL.union(TAX) : BESIDE_TOTAL;
    if (!has(TOTAL) || !words.isSubsetOf(TOTAL.union(known))) return Infinity;
    return has(BEFORE_TAX) ? 0 : has(WITH_TAX) ? 2 : 1;
  });
  const best = Math.min(...ranks);
  return best === Infinity ? -1 : ranks.indexOf(best);
}

/** Some programs put the type of record before each header, as in "Deal - Title". */
const RECORD_PREFIX = /^(?:deal|organization) - /i;

/** Files exported from Halvery name custom fields by their key. */
const EXPORTED_CUSTOM = /^cf:(.+)$/;
const CUSTOM_PREFIX = "cf.";

/** Each key is used only once, for the first header that matches. */
export function guessEntityColumns(entity: Entity, headers: readonly string[]): string[] {
  const unused = ENTITY_IMPORT_COLUMNS[entity].map(({ key, headers: forms = "" }) => ({
    key,
    form: new RegExp(`^(?:${forms.replaceAll(", ", "|").replaceAll("·", "[ _-]?")})$`, "i"),
  }));
  const take = (isMeant: (column: (typeof unused)[number]) => boolean) => {
    const index = unused.findIndex(isMeant);
    return index < 0 ? "" : (unused.splice(index, 1)[0]?.key ?? "");
  };
  const plain = headers.map((text) => text.trim().replace(RECORD_PREFIX, ""));
  const keys = plain.map((header) => {
    const [, customKey] = EXPORTED_CUSTOM.exec(header) ?? [];
    return customKey ? CUSTOM_PREFIX + customKey : take(({ form }) => form.test(header));
  });
  // Clear headers have chosen first. So "Homepage" means the website only if no column is called "Website", and "Nom" is
  // the name of a deal only if no other column is.
  const others = plain.flatMap((header, i) => {
    const foreign = keys[i] ? undefined : foreignOf(header);
    return foreign ? [{ i, foreign }] : [];
  });
  const isName = ({ foreign }: (typeof others)[number]) => Number(foreign === "name");
  for (const { i, foreign } of others.sort((a, b) => isName(a) - isName(b))) {
    keys[i] = take(({ key }) => key === FOREIGN[entity][foreign]);
  }
  if (entity === "deals" && !keys.includes("value") && !keys.includes("value_cents")) {
    const total = findTotal(plain);
    if (total >= 0) keys[total] = "value";
  }
  // A deal needs a name. Without a better column, it is called like its customer.
  const customer = keys.indexOf("contact");
  if (customer >= 0 && !keys.includes("title")) keys[customer] = "title";
  return keys;
}

const foreignOf = (header: string) => foreignKeyOf(foldText(plainHeader(header)));

export const customColumn = (field: { field_key: string; label: string }): ImportColumn => ({
  key: CUSTOM_PREFIX + field.field_key,
  label: `${field.label} (custom)`,
});

const ROWS_PER_CHUNK = 200;

/** Pauses after each chunk, so that the page can draw. */
export function* encodeEntityImportRows(
  rows: readonly string[][],
  mapping: readonly string[],
): Generator<void, Uint8Array> {
  const chunks: string[] = [];
  for (let start = 0; start < rows.length; start += ROWS_PER_CHUNK) {
    const chunk = buildEntityImportRows(rows.slice(start, start + ROWS_PER_CHUNK), mapping);
    chunks.push(JSON.stringify(chunk).slice(1, -1));
    yield;
  }
  return new TextEncoder().encode(`[${chunks.join()}]`);
}

/** Leaves out empty cells. */
export function buildEntityImportRows(
  rows: readonly string[][],
  mapping: readonly string[],
): ImportRow[] {
  return rows.map((cells) => {
    const filled = mapping.flatMap((key, i): [string, string][] => {
      const cell = cells[i] ?? "";
      // A deal without a name would be left out.
      const text = key === "title" ? cell.trim() : readCell(cell, key);
      return key && text ? [[key, text]] : [];
    });
    const custom = filled.filter(([key]) => key.startsWith(CUSTOM_PREFIX));
    const row = Object.fromEntries(
      filled
        .filter(([key]) => !key.startsWith(CUSTOM_PREFIX))
        .map(([key, text]) => [key, key === "tags" ? splitTagCell(text) : text]),
    ) as ImportRow;
    if (custom.length === 0) return row;
    const custom_fields = Object.fromEntries(
      custom.map(([key, text]) => [key.slice(CUSTOM_PREFIX.length), text]),
    );
    return { ...row, custom_fields };
  });
}
