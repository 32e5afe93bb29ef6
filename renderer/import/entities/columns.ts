/** The columns of company and deal files: what they can go into, the first guess, and the rows to send. */
import type { ImportCompanyRow, ImportDealRow } from "../../../domain/api/import.ts";
import { splitTagCell } from "../../../domain/import/contacts.ts";

export type Entity = "companies" | "deals";
export type ImportRow = ImportCompanyRow & ImportDealRow;

export interface ImportColumn {
  /** Empty for a column that isn't imported; `cf.` and the field's key for a custom field. */
  key: string;
  label: string;
  /** Headers that mean it. A middle dot stands for a space, an underscore, a hyphen or nothing. */
  headers?: string;
}

export const ENTITY_IMPORT_COLUMNS: Record<Entity, ImportColumn[]> = {
  companies: [
    {
      key: "name",
      label: "Company name",
      headers: "company, company·name, name, organization, business",
    },
    { key: "industry", label: "Industry", headers: "industry" },
    { key: "website", label: "Website", headers: "website, web, url, domain" },
    { key: "city", label: "City", headers: "city" },
    { key: "state", label: "State / Province", headers: "state, province, region" },
    { key: "country", label: "Country", headers: "country" },
    {
      key: "street",
      label: "Street address",
      headers: "street, address, street·address, address·1, address·line·1",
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
      headers: "postal·code, post·code, zip, zip·code",
    },
    { key: "address_country", label: "Address country", headers: "address·country" },
    { key: "tags", label: "Tags (comma-separated)", headers: "tag, tags, label, labels" },
    { key: "notes", label: "Notes", headers: "note, notes" },
  ],
  deals: [
    { key: "title", label: "Deal name", headers: "title, deal, deal·name, name, opportunity" },
    { key: "value", label: "Value", headers: "value, amount, deal·value, price, revenue" },
    { key: "value_cents", label: "Value in cents", headers: "value·cents" },
    { key: "stage", label: "Stage", headers: "stage, status, pipeline·stage" },
    {
      key: "contact_email",
      label: "Contact email",
      headers: "email, e-mail, contact·email, contact·e-mail",
    },
    { key: "company", label: "Company", headers: "company, organization, account" },
    {
      key: "close_date",
      label: "Close date",
      headers: "close·date, expected·close, closing·date, due",
    },
    { key: "notes", label: "Notes", headers: "note, notes" },
  ],
};

/** The key for each header; every key is taken once, by the first header that means it. */
export function guessEntityColumns(entity: Entity, headers: readonly string[]): string[] {
  const free = ENTITY_IMPORT_COLUMNS[entity].map(({ key, headers: forms = "" }) => ({
    key,
    form: new RegExp(`^(?:${forms.replaceAll(", ", "|").replaceAll("·", "[ _-]?")})$`, "i"),
  }));
  return headers.map((header) => {
    const found = free.findIndex(({ form }) => form.test(header.trim()));
    return found < 0 ? "" : (free.splice(found, 1)[0]?.key ?? "");
  });
}

const CUSTOM = "cf.";

export const customColumn = (field: { field_key: string; label: string }): ImportColumn => ({
  key: CUSTOM + field.field_key,
  label: `${field.label} (custom)`,
});

/** Only cells with text; `mapping` holds the key for each column. */
export function buildEntityImportRows(
  rows: readonly string[][],
  mapping: readonly string[],
): ImportRow[] {
  return rows.map((cells) => {
    const filled = mapping.flatMap((key, i): [string, string][] => {
      const text = cells[i]?.trim();
      return key && text ? [[key, text]] : [];
    });
    const custom = filled.filter(([key]) => key.startsWith(CUSTOM));
    const row = Object.fromEntries(
      filled
        .filter(([key]) => !key.startsWith(CUSTOM))
        .map(([key, text]) => [key, key === "tags" ? splitTagCell(text) : text]),
    ) as ImportRow;
    if (custom.length === 0) return row;
    const custom_fields = Object.fromEntries(
      custom.map(([key, text]) => [key.slice(CUSTOM.length), text]),
    );
    return { ...row, custom_fields };
  });
}
